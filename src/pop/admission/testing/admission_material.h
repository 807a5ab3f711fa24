/*
 * Builds a trust snapshot and an enrolment binding as JSON that tests can edit, and signs both
 * with one key on request. Because signed_by encodes the JSON as it is at the time of the call,
 * changes must come before signing.
 */
#pragma once

#include "canonical/testing/account.h"
#include "crypto/identifiers.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::testing {

/// The documents that the account issues to this host. They are valid from now, and admit one controller.
struct AccountMaterial {
    AccountMaterial(const crypto::Ed25519PublicKey& host_key, const KeyHolder& controller,
                    std::uint64_t now_ms)
        : snapshot(snapshot_body(4, now_ms)),
          binding(binding_body(crypto::derive_device_id_hex(host_key), host_key, now_ms)) {
        // Replaces the whole list, so the given controller is the only governance controller.
        snapshot["governance_controllers"] = Json::array({access_entry(controller)});
    }

    protocol::AdmissionMaterial signed_by(const KeyHolder& account) const {
        SignedDocument trust("ZQ-trust-snapshot-v4", snapshot, account);
        SignedDocument enrolment("ZQ-host-enrollment-binding-v1", binding, account);
        const auto signer = canonical::canonical_pubkey_bytes(canonical::kEd25519Algorithm, account.key);
        return {std::move(trust.body), signer.value(), trust.signature, std::move(enrolment.body),
                enrolment.signature};
    }

    Json snapshot;
    Json binding;
};

}  // namespace quillomar::testing
