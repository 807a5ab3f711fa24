#pragma once

#include <expected>

#include "base/bytes.h"
#include "canonical/cbor_error.h"
#include "canonical/cbor_value.h"

namespace quillomar::canonical {

/// What a document may ask of its reader.
struct CanonicalDecodeLimits {
    std::uint64_t max_body_len = 65536;
    std::uint64_t max_depth = 16;  ///< the outermost item is at depth 0
    std::uint64_t max_map_entries = 64;
    std::uint64_t max_array_entries = 256;
    std::uint64_t max_string_len = 16384;
};

/// The value that fills the whole input, which must be the bytes that encode_canonical gives for it.
std::expected<ZqCborValue, ZqCborError> decode_canonical_limited(ByteView input);

}  // namespace quillomar::canonical
