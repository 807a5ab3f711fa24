#pragma once

#include <expected>

#include "base/bytes.h"
#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// Decodes a value. It must fill the whole input, and be encoded exactly as encode_canonical() does.
///
/// Limits: 65536 bytes, 17 levels, 64 entries per map, 256 items per array, 16384 bytes per string.
std::expected<ZqCborValue, ZqCborError> decode_canonical_limited(ByteView input);

}  // namespace quillomar::canonical
