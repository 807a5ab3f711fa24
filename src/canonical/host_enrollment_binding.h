#pragma once

#include <string>

#include "canonical/cbor_error.h"
#include "crypto/suite.h"

namespace quillomar::canonical {

/// An account's signed statement that a host belongs to it.
struct HostEnrollmentBinding {
    /// Also the domain of the signature.
    static constexpr std::string_view kSchema = "ZQ-host-enrollment-binding-v1";

    std::string account_id;
    std::string account_key_id;
    std::string host_id;
    std::uint64_t host_key_generation = 0;
    std::string authorizing_decision_id;
    crypto::Hash host_pubkey_sha256{};
    std::uint64_t issued_at_ms = 0;
    std::uint64_t not_before_ms = 0;
    std::uint64_t not_after_ms = 0;

    DEBUG_FIELDS(HostEnrollmentBinding, account_id, account_key_id, host_id, host_key_generation,
                 authorizing_decision_id, host_pubkey_sha256, issued_at_ms, not_before_ms, not_after_ms)
};

/// Parses a binding and checks its schema. The caller checks the signature, the host and the validity period.
std::expected<HostEnrollmentBinding, ZqCborError> parse_host_enrollment_binding_v1(ByteView body);

}  // namespace quillomar::canonical
