#pragma once

#include <expected>

#include "base/bytes.h"
#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// The value that fills the whole input, which must be the bytes that encode_canonical gives for it.
///
/// Limits: 65536 bytes, 17 levels, 64 entries in a map, 256 items in an array, 16384 bytes in a string.
std::expected<ZqCborValue, ZqCborError> decode_canonical_limited(ByteView input);

}  // namespace quillomar::canonical
