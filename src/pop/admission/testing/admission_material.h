#pragma once

#include "canonical/testing/account.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::testing {

inline crypto::CanonicalPublicKey canonical_key(const KeyHolder& holder) {
    return canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, holder.key).value();
}

/// What the account gives this host for a relay: one controller that may reach it, and from this time on.
struct AccountMaterial {
    AccountMaterial(const crypto::Ed25519PublicKey& host_key, const KeyHolder& controller,
                    std::uint64_t now_ms)
        : snapshot(snapshot_body(4, now_ms)), binding(binding_body(host_key, now_ms)) {
        snapshot["governance_controllers"] = Json::array({access_entry(controller)});
    }

    protocol::AdmissionMaterial signed_by(const KeyHolder& account) const {
        SignedDocument trust("ZQ-trust-snapshot-v4", snapshot, account);
        SignedDocument enrolment("ZQ-host-enrollment-binding-v1", binding, account);
        return {std::move(trust.body), canonical_key(account), trust.signature, std::move(enrolment.body),
                enrolment.signature};
    }

    Json snapshot;
    Json binding;
};

}  // namespace quillomar::testing
