#pragma once

#include "canonical/trust_snapshot.h"
#include "pop/admission/trust_reader.h"
#include "pop/attach_regime.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::pop {

/// The reasons why a signature isn't made with the account's current key.
enum class ActiveKeyRejection { KeyIdMismatch, MalformedActiveKeyDigest, StaleOrForeignSigner };

/// The reason why the enrolment binding doesn't prove that the host belongs to the account.
struct HostBindingDeny {
    std::string_view reason_code;
    DEBUG_FIELDS(HostBindingDeny, reason_code)
};

/// The reasons why a host isn't published, although the trust reader admits it.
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

/// Compares the documents that the account has signed for a host with the trust reader's information about
/// the account. Returns the controllers that may control the host.
std::expected<AdmittedSnapshot, TrustGateError> check_registration_v4(
    const protocol::AdmissionMaterial& material, std::string_view host_id,
    const crypto::Ed25519PublicKey& host_key, const RawTrustStatus& status, std::uint64_t now_ms);

}  // namespace quillomar::pop
