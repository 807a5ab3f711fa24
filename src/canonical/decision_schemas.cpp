#include <algorithm>
#include <limits>

#include "base/make_leaked.h"
#include "canonical/rules.h"

namespace quillomar::canonical {
namespace {

using namespace rules;
using enum ZqCborError;

constexpr std::uint64_t kMax = std::numeric_limits<std::uint64_t>::max();
constexpr std::uint64_t kMaxMarkerAgeMs = 180'000;
constexpr std::uint64_t kMaxSegments = 256;

Outcome<ZqCborError> counter_advances_by_one(const MapEntries& fields) {
    std::uint64_t before = *fields.uint_field("previous_freshness_crl_seq");
    std::uint64_t now = *fields.uint_field("new_freshness_crl_seq");
    if (now <= before || now - before != 1) return fail(StaleDecisionCounter);
    return {};
}

Outcome<ZqCborError> at_most_one_online_scope(const MapEntries& fields) {
    int present = 0;
    for (std::string_view name : {"online_scoped_add", "online_scoped_expand", "online_scoped_remove"}) {
        present += fields.field(name) != nullptr;
    }
    if (present > 1) return fail(UnknownField);
    return {};
}

/// Checks the keys of a freshness statement, which depend on its purpose.
Outcome<ZqCborError> check_freshness_keys(const MapEntries& fields) {
    struct Purpose {
        std::string_view operation_kind;
        Names further_keys;
    };
    static const auto& purposes = base::make_leaked<const std::vector<Purpose>>(std::vector<Purpose>{
        {"first_contact", {}},
        {"cert_expired_refresh", {}},
        {"returning_rotation_walk", {}},
        {"host_enrollment", {"host_id", "host_key_generation"}},
        {"host_re_enrollment", {"host_id", "host_key_generation"}},
        {"recovery_quorum", {"authorizing_decision_id", "bound_artifact_canonical_hash"}},
        {"controller_change", {"authorizing_decision_id", "bound_artifact_canonical_hash"}},
        {"pop_relay_authorization", {"pop_id", "pop_credential_id", "pop_credential_issuance_seq"}},
    });
    static constexpr std::string_view common_keys[] = {
        "version",
        "operation_kind",
        "account_id",
        "client_nonce",
        "current_crl_scope",
        "current_crl_seq",
        "required_crl_issued_at_ms",
        "required_crl_canonical_hash",
        "decision_highwater_seq",
        "decision_highwater_issued_at_ms",
        "decision_highwater_marker_max_age_ms",
        "decision_highwater_canonical_hash",
        "decision_highwater_required_revoke_list_generation_floor",
        "decision_highwater_revoke_list_generation",
        "decision_accepted_at_ms",
        "has_pending_decision",
        "active_account_key_id",
        "active_account_key_pubkey_digest",
        "account_key_generation",
        "owner_key_id",
        "owner_key_pubkey_digest",
        "owner_generation",
        "active_account_cert_canonical_hash",
        "controller_state_epoch",
        "min_controller_state_epoch",
        "min_snapshot_epoch",
        "min_acl_version",
        "min_pop_generation",
        "min_pop_issuance_seq",
        "legacy_state",
        "legacy_policy_generation",
        "legacy_required_floor_seq",
        "min_client_trust_version",
        "issued_at_ms",
        "expires_at_ms",
    };

    const std::string* kind = fields.text_field("operation_kind");
    if (!kind) return fail(MissingRequiredField);
    auto purpose = std::find_if(purposes.begin(), purposes.end(),
                                [&](const Purpose& candidate) { return candidate.operation_kind == *kind; });
    if (purpose == purposes.end()) return fail(UnknownField);
    if (purpose->further_keys.empty() && fields.field("bound_artifact_canonical_hash")) {
        return fail(ArtifactHashInjection);
    }
    Names required(std::begin(common_keys), std::end(common_keys));
    required.insert(required.end(), purpose->further_keys.begin(), purpose->further_keys.end());
    return keys(required)(fields);
}

/// Checks each key that a transition adds.
Outcome<ZqCborError> check_positive_additions(const MapEntries& fields) {
    const auto* additions = fields.array_field("positive_additions");
    if (!additions) return {};
    for (const ZqCborValue& item : *additions) {
        TRY(MapEntries addition, as_map_entries(item));
        TRY_DO(public_key("pubkey")(addition));
    }
    return {};
}

}  // namespace

const Schemas& decision_schemas() {
    static const auto& schemas = base::make_leaked<const Schemas>(Schemas{
        {"ZQ-signed-decision-object-v1",
         {
             keys(
                 {"decision_id", "operation_kind", "scope_id", "decision_scope", "previous_freshness_crl_seq",
                  "new_freshness_crl_seq", "required_revoke_list_generation_floor", "revoke_list_generation",
                  "idempotency_nonce", "issued_at_ms", "not_before_ms", "not_after_ms"},
                 {"account_id", "bound_artifact_canonical_hash", "from_controller_state_epoch",
                  "target_controller_state_epoch", "authorizing_artifact_kind", "online_scoped_add",
                  "added_controller_pubkey", "acl_scope", "acl_host_ids_hash", "enrollment_id",
                  "online_scoped_expand", "target_controller_pubkey", "prev_acl_host_ids_hash",
                  "new_acl_host_ids_hash", "online_scoped_remove", "removed_controller_pubkey"}),
             numbers({"previous_freshness_crl_seq", "new_freshness_crl_seq"}),
             counter_advances_by_one,
             public_key_if_bytes("added_controller_pubkey"),
             public_key_if_bytes("removed_controller_pubkey"),
             digest_if_bytes("acl_host_ids_hash"),
             public_key_if_bytes("target_controller_pubkey"),
             digest_if_bytes("prev_acl_host_ids_hash"),
             digest_if_bytes("new_acl_host_ids_hash"),
             at_most_one_online_scope,
         }},
        {"ZQ-decision-highwater-v1",
         {
             numbers({"current_max_decision_seq", "marker_max_age_ms",
                      "required_revoke_list_generation_floor", "revoke_list_generation"}),
             in_range("current_max_decision_seq", 1, kMax, HighWaterRollback),
             in_range("marker_max_age_ms", 0, kMaxMarkerAgeMs, HighWaterOverAge),
             not_below("revoke_list_generation", "required_revoke_list_generation_floor",
                       RevokeFloorUnavailable),
         }},
        {"ZQ-online-freshness-v2", {check_freshness_keys}},
        {"ZQ-trust-revocation-list-v1",
         {
             numbers({"segment_count", "segment_index"}),
             in_range("segment_count", 1, kMaxSegments, InvalidSegmentShape),
             below("segment_index", "segment_count", InvalidSegmentShape),
             unique_members<std::string>("revoked_account_keys", "account_key_id"),
             unique_members<Bytes>("revoked_controller_pubkeys", "controller_pubkey_digest"),
             unique_members<std::string>("revoked_pop_credentials", "pop_credential_id"),
             unique_members<Bytes>("revoked_host_keys", "host_pubkey_digest"),
         }},
        {"ZQ-transition-bundle-v1",
         {
             numbers({"transition_generation", "previous_transition_generation"}),
             below("previous_transition_generation", "transition_generation", RootTransitionRollback),
             check_positive_additions,
         }},
        {"ZQ-root-transition-v1",
         {
             numbers({"root_transition_generation"}),
             in_range("root_transition_generation", 1, kMax, RootTransitionRollback),
         }},
    });
    return schemas;
}

}  // namespace quillomar::canonical
