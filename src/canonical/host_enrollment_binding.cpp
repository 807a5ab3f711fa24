/*
 * Turns the encoded bytes of a binding into a plain struct. The bytes are decoded, checked against
 * the schema and only then read field by field, so the dereferences rely on the check before them.
 * The struct gets its own copies of the values.
 */
#include "canonical/host_enrollment_binding.h"

#include <algorithm>

#include "canonical/cbor_decoder.h"
#include "canonical/schema.h"

namespace quillomar::canonical {

std::expected<HostEnrollmentBinding, ZqCborError> parse_host_enrollment_binding_v1(ByteView body) {
    TRY(ZqCborValue document, decode_canonical_limited(body));
    TRY_DO(validate_phase0_body(HostEnrollmentBinding::kSchema, document));
    // The view points into document, which must stay alive while fields is used.
    TRY(MapEntries fields, as_map_entries(document));

    // The schema guarantees that all fields exist and have the right types.
    HostEnrollmentBinding binding;
    binding.account_id = *fields.text_field("account_id");
    binding.account_key_id = *fields.text_field("account_key_id");
    binding.host_id = *fields.text_field("host_id");
    binding.host_key_generation = *fields.uint_field("host_key_generation");
    binding.authorizing_decision_id = *fields.text_field("authorizing_decision_id");
    const Bytes& digest = *fields.bytes_field("host_pubkey_sha256");
    // std::copy doesn't check the target's size, so the digest's length must have been settled by
    // the schema.
    std::copy(digest.begin(), digest.end(), binding.host_pubkey_sha256.begin());
    binding.issued_at_ms = *fields.uint_field("issued_at_ms");
    binding.not_before_ms = *fields.uint_field("not_before_ms");
    binding.not_after_ms = *fields.uint_field("not_after_ms");
    return binding;
}

}  // namespace quillomar::canonical
