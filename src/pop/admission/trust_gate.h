#pragma once

#include "canonical/trust_snapshot.h"
#include "pop/admission/trust_reader.h"
#include "pop/attach_regime.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::pop {

/// Why the account didn't sign with the key that it uses now.
enum class ActiveKeyRejection { KeyIdMismatch, MalformedActiveKeyDigest, StaleOrForeignSigner };
DEBUG_ENUM(ActiveKeyRejection, KeyIdMismatch, MalformedActiveKeyDigest, StaleOrForeignSigner)

/// Why the enrolment binding doesn't make the host the account's.
struct HostBindingDeny {
    std::string_view reason_code;
    DEBUG_FIELDS(HostBindingDeny, reason_code)
};

/// Why a host isn't published, although the trust reader admits it.
namespace trust_gate_error {
struct MalformedScope {
    DEBUG_NAME(MalformedScope)
};
struct Snapshot {
    canonical::TrustSnapshotVerificationError rejection;
    DEBUG_PAYLOAD(Snapshot, rejection)
};
struct Currency {
    ActiveKeyRejection rejection;
    DEBUG_PAYLOAD(Currency, rejection)
};
struct Binding {
    HostBindingDeny deny;
    DEBUG_PAYLOAD(Binding, deny)
};
}  // namespace trust_gate_error
using TrustGateError = std::variant<trust_gate_error::MalformedScope, trust_gate_error::Snapshot,
                                    trust_gate_error::Currency, trust_gate_error::Binding>;

/// Checks what the account signed for a host against what the trust reader knows of the account, and gives
/// the controllers that may reach the host.
std::expected<AdmittedSnapshot, TrustGateError> check_registration_v4(
    const protocol::AdmissionMaterial& material, std::string_view host_id,
    const crypto::Ed25519PublicKey& host_key, const RawTrustStatus& status, std::uint64_t now_ms);

}  // namespace quillomar::pop
