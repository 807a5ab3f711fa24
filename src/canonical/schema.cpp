#include "canonical/schema.h"

#include "canonical/identifiers.h"
#include "canonical/rules.h"

namespace quillomar::canonical {
namespace {

/// Checks the rules that apply to all documents, regardless of the schema.
Outcome<ZqCborError> check_common_fields(const MapEntries& fields) {
    if (const std::string* account = fields.text_field("account_id")) TRY_DO(validate_identifier(*account));
    for (std::string_view name : {"current_crl_scope", "crl_scope", "decision_scope"}) {
        const Bytes* scope = fields.bytes_field(name);
        if (!scope) continue;
        TRY_DO(validate_scope(*scope));
        // a document has only one scope, and signers expect that only the first match is read as a scope
        break;
    }
    for (std::string_view name : {"account_pubkey", "owner_pubkey", "root_pubkey", "host_pubkey",
                                  "holder_pubkey", "from_root_pubkey", "to_root_pubkey", "pubkey"}) {
        TRY_DO(rules::public_key_if_bytes(name)(fields));
    }
    return {};
}

const Schema* find_schema(std::string_view name) {
    for (const Schemas* family :
         {&trust_snapshot_schemas(), &enrollment_schemas(), &decision_schemas(), &governance_schemas()}) {
        for (const Schema& schema : *family) {
            if (schema.name == name) return &schema;
        }
    }
    return nullptr;
}

}  // namespace

Outcome<ZqCborError> validate_phase0_body(std::string_view schema, const ZqCborValue& body) {
    TRY(MapEntries fields, as_map_entries(body));
    TRY_DO(check_common_fields(fields));
    if (const Schema* known = find_schema(schema)) {
        for (const Rule& rule : known->rules) TRY_DO(rule(fields));
    }
    for (const ZqCborValue::Entry& entry : fields.all()) {
        TRY_DO(rules::check_kind(*entry.key.as<std::string>(), entry.value));
    }
    return {};
}

}  // namespace quillomar::canonical
