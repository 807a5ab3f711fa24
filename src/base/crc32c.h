#pragma once

#include "base/bytes.h"

namespace quillomar::base {

/// Calculates a CRC-32C checksum (Castagnoli). If the data comes in several parts, `before` is the checksum
/// of the previous parts.
std::uint32_t crc32c(ByteView bytes, std::uint32_t before = 0);

/// Like crc32c(), but for processors without an instruction for it.
std::uint32_t crc32c_by_table(ByteView bytes, std::uint32_t before = 0);

}  // namespace quillomar::base
