#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"
#include "base/result.h"
#include "crypto/suite.h"
#include "host/service/backend_error.h"
#include "host/trust/host_identity.h"

/// Checks whether this host belongs to the account. In enforce mode, a host that can't prove it admits no
/// controller at all. In observe mode, the result is only reported.
namespace quillomar::host {

enum class TrustBindingMode { Enforce, Observe };
TrustBindingMode trust_binding_mode();

/// Returns the reason why no controller may be admitted, as a code such as "enrollment_binding_missing".
/// Returns std::nullopt if controllers may be admitted.
std::optional<std::string_view> enrollment_refusal();

std::optional<std::string> host_account_id();
std::optional<std::string> host_account_number();
/// Returns the keys that may sign trust snapshots and enrolment bindings.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> account_snapshot_verify_keys();

/// The account's signed statement that this host belongs to it, as the account service sends it.
struct SignedBinding {
    Bytes body;
    crypto::Signature signature{};
};

struct VerifiedBinding {
    std::string account_id;
    std::string account_key_id;
    crypto::Ed25519PublicKey verifying_key{};  ///< account's key that signed the binding
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;  ///< up to one day after `issued_at_ms`
    std::uint64_t fetched_at_ms = 0;  ///< set only for a stored binding
};

/// A verified binding, or a code for the reason why there is none.
using EnrollmentStatus = std::expected<VerifiedBinding, std::string_view>;
/// Returns the status of the stored binding at this time.
EnrollmentStatus enrollment_status(std::uint64_t now_ms);

/// The values that a valid binding must match.
struct BindingExpectation {
    std::span<const crypto::Ed25519PublicKey> account_keys;
    std::string_view account_number;
    const LoadedHostIdentity& host;
    std::uint64_t now_ms;
};
EnrollmentStatus verify_enrollment_binding(const SignedBinding& binding, const BindingExpectation& expected);

EnrollmentStatus load_enrollment_binding(const BindingExpectation& expected);
Outcome<std::string> store_enrollment_binding(const SignedBinding& binding, std::uint64_t fetched_at_ms);
void remove_enrollment_binding();

/// The account service's response with an enrolment binding.
struct HostBindingFetchResponse {
    std::string host_binding_body;
    std::string host_binding_signature;
    std::string account_signing_key_id;
    JSON_RECORD(HostBindingFetchResponse, host_binding_body, host_binding_signature, account_signing_key_id)
};

/// Parses the account service's response. Doesn't verify the binding.
std::expected<SignedBinding, BackendFetchError> parse_host_binding_response(std::uint16_t http_status,
                                                                            std::string_view reply);
/// Decodes both strings from base64. The error names the invalid one.
std::expected<SignedBinding, std::string> decode_binding(std::string_view body, std::string_view signature);

}  // namespace quillomar::host
