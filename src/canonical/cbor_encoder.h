#pragma once

#include <expected>

#include "base/result.h"
#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// The one encoding of a value that signer and verifiers agree on: shortest heads, map keys in the order of
/// their encoded bytes. Fails only with DuplicateMapKey.
std::expected<Bytes, ZqCborError> encode_canonical(const ZqCborValue& value);

/// The same, appended to `out`, which may hold half a value after a failure.
Outcome<ZqCborError> encode_into(const ZqCborValue& value, Bytes& out);

/// One head: a major type (0 to 7) with its argument in the shortest form.
void write_type_value(std::uint8_t major_type, std::uint64_t argument, Bytes& out);

}  // namespace quillomar::canonical
