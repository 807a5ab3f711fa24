#pragma once

#include <expected>
#include <string>

#include "base/bytes.h"

namespace quillomar::protocol {

/// Encodes the trust snapshot for a registration of version 4. Compresses it if that is shorter, because the
/// whole registration must fit into one packet.
Bytes encode_snapshot_field(ByteView snapshot);

/// Decodes a snapshot of up to 16384 bytes. Accepts raw DEFLATE and zlib streams.
std::expected<Bytes, std::string> decode_snapshot_field(ByteView field);

}  // namespace quillomar::protocol
