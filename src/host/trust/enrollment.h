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

/// Whether this host belongs to the account. Unless its enrollment is only observed, a host that can't show
/// it admits no controller, whatever the controller shows.
namespace quillomar::host {

enum class TrustBindingMode { Enforce, Observe };
TrustBindingMode trust_binding_mode();

/// Why no controller at all may be admitted now: a code such as "enrollment_binding_missing".
std::optional<std::string_view> enrollment_refusal();

std::optional<std::string> host_account_id();
std::optional<std::string> host_account_number();
/// Those that may sign trust snapshots and enrollment bindings.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> account_snapshot_verify_keys();

/// The account's signed statement that this host is its own, as the account service sends it.
struct SignedBinding {
    Bytes body;
    crypto::Signature signature{};
};

struct VerifiedBinding {
    std::string account_id;
    std::string account_key_id;
    crypto::Ed25519PublicKey verifying_key{};  ///< of the account, which signed it
    std::uint64_t issued_at_ms = 0;
    std::uint64_t expires_at_ms = 0;  ///< at most a day after it was issued
    std::uint64_t fetched_at_ms = 0;  ///< only of a stored one
};

/// A verified binding, or the code that says why there is none.
using EnrollmentStatus = std::expected<VerifiedBinding, std::string_view>;
/// That of the stored binding at this time.
EnrollmentStatus enrollment_status(std::uint64_t now_ms);

/// Whose binding it must be, and when.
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

/// The enrollment binding as the account service sends it.
struct HostBindingFetchResponse {
    std::string host_binding_body;
    std::string host_binding_signature;
    std::string account_signing_key_id;
    JSON_RECORD(HostBindingFetchResponse, host_binding_body, host_binding_signature, account_signing_key_id)
};

/// The binding in a reply of the account service; nobody has verified it yet.
std::expected<SignedBinding, BackendFetchError> parse_host_binding_response(std::uint16_t http_status,
                                                                            std::string_view reply);
/// Both texts are in base64. The error says which isn't.
std::expected<SignedBinding, std::string> decode_binding(std::string_view body, std::string_view signature);

}  // namespace quillomar::host
