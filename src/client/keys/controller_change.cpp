#include "client/keys/controller_change.h"

#include <algorithm>
#include <map>

#include "canonical/cbor_encoder.h"
#include "canonical/schema.h"

namespace quillomar::client {
namespace {

using canonical::ZqCborValue;
using crypto::CanonicalPublicKey;
using crypto::Hash;

constexpr std::string_view kDomain = ControllerChangeArtifact::kDomain;

std::unexpected<ControllerChangeError> error(std::string code, std::string message) {
    return fail(ControllerChangeError{std::move(code), std::move(message)});
}
std::unexpected<ControllerChangeError> schema_rejected() {
    return error("schema_rejected", "controller-change artifact schema rejected");
}

Hash sha256(ByteView bytes) { return crypto::default_suite().transcript_hash(bytes); }

std::expected<Bytes, ControllerChangeError> encode(const ZqCborValue& value) {
    auto encoded = canonical::encode_canonical(value);
    if (!encoded) return schema_rejected();
    return *std::move(encoded);
}

/// Returns the digest of the proposed controllers, sorted by their own digests.
std::expected<Hash, ControllerChangeError> digest_of_controllers(
    const std::vector<CanonicalPublicKey>& controllers) {
    if (controllers.empty())
        return error("empty_proposed_controller_set", "proposed controller set is empty");
    std::map<Hash, CanonicalPublicKey> by_digest;
    for (const CanonicalPublicKey& key : controllers) {
        if (!canonical::validate_canonical_pubkey(key)) {
            return error("invalid_controller_pubkey", "controller public key is malformed");
        }
        by_digest.emplace(sha256(key), key);
    }
    if (by_digest.size() < controllers.size()) {
        return error("duplicate_controller_pubkey", "proposed controller set contains duplicates");
    }
    ZqCborValue::Array keys;
    for (const auto& [digest, key] : by_digest) keys.emplace_back(key);
    TRY(const Bytes encoded, encode(keys));
    return sha256(encoded);
}

}  // namespace

std::expected<ControllerChangeArtifact, ControllerChangeError> build_controller_change_artifact(
    const ControllerChangeRequest& request, std::span<const ControllerKeyCustody* const> signers) {
    if (!request.extra_fields.empty()) {
        return error("unknown_field", "unknown controller-change field: " + request.extra_fields.front());
    }
    if (request.target_controller_state_epoch == 0 ||
        request.from_controller_state_epoch != request.target_controller_state_epoch - 1) {
        return error("epoch_discontinuity", "target controller-state epoch must equal source epoch plus one");
    }
    if (signers.empty()) return error("empty_signature_set", "no local controller signer is available");
    TRY(const Hash proposed, digest_of_controllers(request.proposed_controllers));

    const ZqCborValue body = ZqCborValue::Map{
        {"version", std::uint64_t{1}},
        {"operation_kind", "controller_change"},
        {"account_id", request.account_id},
        {"authorizing_decision_id", request.authorizing_decision_id},
        {"bound_artifact_canonical_hash", proposed},
        {"from_controller_state_epoch", request.from_controller_state_epoch},
        {"target_controller_state_epoch", request.target_controller_state_epoch},
        {"min_controller_state_epoch", request.target_controller_state_epoch},
        {"issued_at_ms", request.issued_at_ms},
        {"not_before_ms", request.not_before_ms},
        {"not_after_ms", request.not_after_ms},
    };
    if (!canonical::validate_phase0_body(kDomain, body)) return schema_rejected();
    ControllerChangeArtifact artifact;
    TRY(artifact.body, encode(body));
    artifact.body_sha256 = sha256(artifact.body);

    std::map<Hash, crypto::Signature> signatures;
    for (const ControllerKeyCustody* signer : signers) {
        const Hash digest = signer->controller_pubkey_digest();
        if (signatures.contains(digest)) {
            return error("duplicate_signer", "controller signer set contains duplicates");
        }
        const auto signature = signer->sign_document(kDomain, artifact.body);
        if (!signature) return error("signing_failed", "controller custody backend failed to sign");
        signatures.emplace(digest, *signature);
    }
    ZqCborValue::Array entries;
    for (const auto& [digest, signature] : signatures) {
        artifact.signer_pubkey_digests.push_back(digest);
        entries.emplace_back(ZqCborValue::Map{{"signature_domain", kDomain},
                                              {"signer_pubkey_digest", digest},
                                              {"signed_body_sha256", artifact.body_sha256},
                                              {"signature", signature}});
    }
    TRY(artifact.signature_set, encode(entries));
    return artifact;
}

}  // namespace quillomar::client
