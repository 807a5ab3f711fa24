#include "canonical/trust_snapshot_v4.h"

#include <algorithm>

#include "canonical/cbor_decoder.h"
#include "canonical/public_key.h"
#include "canonical/schema.h"

namespace quillomar::canonical {
namespace {

// Reads an entry. The schema guarantees that all fields exist and have the right types.
TrustedControllerEntry read_controller(const MapEntries& fields, std::string_view key_field) {
    TrustedControllerEntry controller;
    controller.key = *raw_key_of(*fields.bytes_field(key_field));
    if (*fields.bool_field("acl_all_hosts")) return controller;
    controller.allowed_host_ids.emplace();
    for (const ZqCborValue& host : *fields.array_field("allowed_host_ids")) {
        controller.allowed_host_ids->push_back(*host.as<std::string>());
    }
    return controller;
}

}  // namespace

bool TrustedControllerEntry::may_control(std::string_view host_id) const {
    return !allowed_host_ids ||
           std::binary_search(allowed_host_ids->begin(), allowed_host_ids->end(), host_id);
}

std::expected<TrustSnapshotV4, ZqCborError> parse_trust_snapshot_v4(ByteView body) {
    TRY(ZqCborValue document, decode_canonical_limited(body));
    TRY_DO(validate_phase0_body(TrustSnapshotV4::kSchema, document));
    TRY(MapEntries fields, as_map_entries(document));

    TrustSnapshotV4 snapshot;
    snapshot.epoch = *fields.uint_field("epoch");
    snapshot.account_id = *fields.text_field("account_id");
    snapshot.account_key_id = *fields.text_field("account_key_id");
    snapshot.canonical_scope_bytes = *fields.bytes_field("canonical_scope_bytes");
    snapshot.issued_at_ms = *fields.uint_field("issued_at_ms");
    snapshot.expires_at_ms = *fields.uint_field("expires_at_ms");
    for (const ZqCborValue& item : *fields.array_field("governance_controllers")) {
        snapshot.governance_controllers.push_back(read_controller(*as_map_entries(item), "pubkey"));
    }
    for (const ZqCborValue& item : *fields.array_field("device_grants")) {
        MapEntries grant = *as_map_entries(item);
        snapshot.device_grants.push_back(
            {read_controller(grant, "device_pubkey"), *grant.uint_field("not_after_ms")});
    }
    return snapshot;
}

std::optional<std::uint64_t> snapshot_expires_at_ms(ByteView body) {
    const auto document = decode_canonical_limited(body);
    if (!document) return std::nullopt;
    const auto fields = as_map_entries(*document);
    return fields ? fields->uint_field("expires_at_ms") : std::nullopt;
}

}  // namespace quillomar::canonical
