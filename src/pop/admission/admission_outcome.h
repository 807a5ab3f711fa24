#pragma once

#include "pop/admission/trust_reader.h"

/// The trust reader's signed decision on whether a host may be published.
namespace quillomar::pop {

enum class AdmissionClass {
    Admitted,
    Denied,
    Unsettled  ///< no valid answer, for any reason
};

struct AdmissionOutcome {
    AdmissionClass verdict = AdmissionClass::Unsettled;
    std::string reason;               ///< for the log: "admitted", "denied:revoked", "transport:timeout"
    std::uint64_t expires_at_ms = 0;  ///< until this time, an admission needn't be requested again
};

/// The request that an outcome must answer.
struct AdmissionOutcomeRequest {
    std::string host_id;
    std::string pop_region;
    std::array<std::uint8_t, 32> request_nonce{};

    Bytes encode() const;
};

AdmissionOutcome request_admission_outcome(TrustReader& reader,
                                           std::span<const crypto::Ed25519PublicKey> outcome_keys,
                                           const AdmissionOutcomeRequest& request,
                                           const std::stop_token& stop = {});

AdmissionOutcome verify_admission_outcome(ByteView body, const crypto::Signature& signature,
                                          std::span<const crypto::Ed25519PublicKey> outcome_keys,
                                          const AdmissionOutcomeRequest& request, std::uint64_t now_ms);

}  // namespace quillomar::pop
