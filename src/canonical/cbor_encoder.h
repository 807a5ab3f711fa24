#pragma once

#include <expected>

#include "base/result.h"
#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// Returns the only valid encoding of a value: heads in their shortest form, map keys in the order of their
/// encoded bytes. The only possible error is DuplicateMapKey.
std::expected<Bytes, ZqCborError> encode_canonical(const ZqCborValue& value);

/// Like encode_canonical(), but appends to `out`. After an error, `out` may contain an incomplete value.
Outcome<ZqCborError> encode_into(const ZqCborValue& value, Bytes& out);

/// Appends a head: a major type (0 to 7) with its argument in the shortest form.
void write_type_value(std::uint8_t major_type, std::uint64_t argument, Bytes& out);

}  // namespace quillomar::canonical
