#pragma once

#include "base/bytes.h"

namespace quillomar::base {

/// CRC-32C (Castagnoli). `before` is the value over the bytes that came before these, for input in pieces.
std::uint32_t crc32c(ByteView bytes, std::uint32_t before = 0);

/// The same for a processor without an instruction for it.
std::uint32_t crc32c_by_table(ByteView bytes, std::uint32_t before = 0);

}  // namespace quillomar::base
