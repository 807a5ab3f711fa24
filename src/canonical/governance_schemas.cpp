#include "base/make_leaked.h"
#include "canonical/rules.h"

namespace quillomar::canonical {

using namespace rules;
using enum ZqCborError;

const Schemas& governance_schemas() {
    static const auto& schemas = base::make_leaked<const Schemas>(Schemas{
        {"ZQ-controller-change-auth-v1",
         {
             keys({"version", "operation_kind", "account_id", "authorizing_decision_id",
                   "bound_artifact_canonical_hash", "from_controller_state_epoch",
                   "target_controller_state_epoch", "min_controller_state_epoch", "issued_at_ms",
                   "not_before_ms", "not_after_ms"}),
             one_of("operation_kind", {"controller_change"}, UnknownField),
             digest("bound_artifact_canonical_hash", MissingRequiredField),
             numbers({"from_controller_state_epoch", "target_controller_state_epoch",
                      "min_controller_state_epoch"}),
             below("from_controller_state_epoch", "target_controller_state_epoch", RootTransitionRollback),
             not_below("target_controller_state_epoch", "min_controller_state_epoch", RootTransitionRollback),
             numbers({"not_before_ms", "not_after_ms"}),
             below("not_before_ms", "not_after_ms", RootTransitionRollback),
         }},
        {"ZQ-bootstrap-owner-recovery-auth-v1",
         {
             keys({"version", "account_id", "authorization_kind", "authorizing_decision_id",
                   "from_controller_state_epoch", "target_controller_state_epoch",
                   "min_controller_state_epoch", "min_snapshot_epoch", "controller_pubkey_digests",
                   "controller_quorum_threshold", "recovery_quorum_controller_pubkey_digests",
                   "recovery_quorum_threshold", "not_before_ms", "not_after_ms"},
                  {"owner_key_id", "owner_generation", "owner_pubkey_digest"}),
             one_of("authorization_kind",
                    {"offline_root", "offline_owner", "recovery_quorum", "bootstrap_first_controller",
                     "owner_recovery_controller_set"},
                    UnknownField),
             numbers({"from_controller_state_epoch", "target_controller_state_epoch",
                      "min_controller_state_epoch", "min_snapshot_epoch"}),
             not_below("target_controller_state_epoch", "min_snapshot_epoch", RootTransitionRollback),
             below("from_controller_state_epoch", "target_controller_state_epoch", RootTransitionRollback),
             not_below("target_controller_state_epoch", "min_controller_state_epoch", RootTransitionRollback),
             numbers({"controller_quorum_threshold", "recovery_quorum_threshold"}),
             sorted_unique_digests("controller_pubkey_digests"),
             sorted_unique_digests("recovery_quorum_controller_pubkey_digests"),
             quorum("controller_quorum_threshold", "controller_pubkey_digests", RootTransitionRollback),
             quorum("recovery_quorum_threshold", "recovery_quorum_controller_pubkey_digests",
                    RootTransitionRollback),
             numbers({"not_before_ms", "not_after_ms"}),
             below("not_before_ms", "not_after_ms", RootTransitionRollback),
         }},
        {"ZQ-genesis-controller-authorization-v1",
         {
             keys({"operation_kind", "account_id", "account_cert_body_sha256", "owner_key_id",
                   "owner_pubkey_digest", "owner_generation", "account_key_id", "account_pubkey_digest",
                   "account_key_generation", "genesis_controller_state_epoch", "controller_pubkey_digests",
                   "controller_quorum_threshold", "recovery_quorum_pubkey_digests",
                   "recovery_quorum_threshold", "min_controller_state_epoch", "min_snapshot_epoch",
                   "cert_issued_crl_seq", "not_before_ms", "not_after_ms"}),
             one_of("operation_kind", {"genesis_controller_authorization"}, UnknownField),
             numbers({"genesis_controller_state_epoch", "min_controller_state_epoch"}),
             not_below("genesis_controller_state_epoch", "min_controller_state_epoch",
                       RootTransitionRollback),
             not_below("min_controller_state_epoch", "genesis_controller_state_epoch",
                       RootTransitionRollback),
             sorted_unique_digests("controller_pubkey_digests"),
             sorted_unique_digests("recovery_quorum_pubkey_digests"),
         }},
        {"ZQ-account-cert-v1",
         {
             keys({"version", "account_id", "account_key_id", "account_pubkey", "account_pubkey_digest",
                   "account_key_generation", "owner_key_id", "owner_pubkey", "owner_pubkey_digest",
                   "owner_generation", "root_key_id", "root_pubkey", "root_pubkey_digest",
                   "cert_issued_crl_seq", "first_owner_authority_kind", "issued_at_ms", "not_before_ms",
                   "not_after_ms"}),
         }},
        {"ZQ-root-bootstrap-tofu-breakglass-v1",
         {
             keys({"operation_kind", "account_id", "account_cert_body_sha256", "cert_issued_crl_seq",
                   "allowed_first_owner_authority_kind", "reason_code", "ceremony_id", "not_before_ms",
                   "not_after_ms"}),
         }},
    });
    return schemas;
}

}  // namespace quillomar::canonical
