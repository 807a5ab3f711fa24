#include "base/make_leaked.h"
#include "canonical/host_enrollment_binding.h"
#include "canonical/rules.h"

namespace quillomar::canonical {
namespace {

using namespace rules;
using enum ZqCborError;

/// Checks that a grant lists the hashes of its hosts if, and only if, it isn't valid for all of them.
Outcome<ZqCborError> check_acl_scope(const MapEntries& fields) {
    TRY_DO(one_of("acl_scope", {"ALL_HOSTS", "SELECTED"}, WrongType)(fields));
    if (*fields.text_field("acl_scope") == "SELECTED") {
        return digest("acl_host_ids_hash", MissingRequiredField)(fields);
    }
    if (fields.field("acl_host_ids_hash")) return fail(WrongType);
    return {};
}

}  // namespace

const Schemas& enrollment_schemas() {
    static const auto& schemas = base::make_leaked<const Schemas>(Schemas{
        {"ZQ-host-enrollment-v1",
         {
             keys({"operation_kind", "account_id", "host_id", "host_pubkey", "host_key_generation",
                   "enrollment_seq", "canonical_scope_bytes", "idempotency_nonce", "issued_at_ms",
                   "not_before_ms", "not_after_ms"}),
             one_of("operation_kind", {"host_enrollment", "host_re_enrollment"}, WrongType),
             public_key("host_pubkey"),
             scope("canonical_scope_bytes"),
             non_empty_text("host_id"),
             below("not_before_ms", "not_after_ms", WrongType),
         }},
        {HostEnrollmentBinding::kSchema,
         {
             keys({"version", "account_id", "account_key_id", "authorizing_decision_id", "host_id",
                   "host_pubkey_sha256", "host_key_generation", "issued_at_ms", "not_before_ms",
                   "not_after_ms"}),
             in_range("version", 1, 1, WrongType),
             identifier("account_key_id"),
             identifier("authorizing_decision_id"),
             derived_host_id("host_id"),
             digest("host_pubkey_sha256"),
             below("not_before_ms", "not_after_ms", WrongType),
             below("issued_at_ms", "not_after_ms", WrongType),
         }},
        {"ZQ-device-access-grant-v1",
         {
             keys({"operation_kind", "account_id", "grant_id", "grant_seq", "device_pubkey",
                   "canonical_scope_bytes", "acl_scope", "idempotency_nonce", "issued_at_ms", "not_before_ms",
                   "not_after_ms"},
                  {"acl_host_ids_hash"}),
             one_of("operation_kind", {"device_access_grant"}, WrongType),
             public_key("device_pubkey"),
             scope("canonical_scope_bytes"),
             kinds({"grant_seq", "issued_at_ms", "idempotency_nonce"}),
             non_empty_text("grant_id"),
             below("not_before_ms", "not_after_ms", WrongType),
             check_acl_scope,
         }},
    });
    return schemas;
}

}  // namespace quillomar::canonical
