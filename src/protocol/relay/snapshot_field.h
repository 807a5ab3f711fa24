#pragma once

#include <expected>
#include <string>

#include "base/bytes.h"

namespace quillomar::protocol {

/// The trust snapshot as a version 4 registration carries it: compressed when that is shorter, because the
/// whole registration has to fit one packet.
Bytes encode_snapshot_field(ByteView snapshot);

/// The snapshot, of at most 16384 bytes. Compressed ones may be raw DEFLATE or zlib streams.
std::expected<Bytes, std::string> decode_snapshot_field(ByteView field);

}  // namespace quillomar::protocol
