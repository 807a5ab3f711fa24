#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// Returns two lower-case hexadecimal digits per byte.
std::string to_hex(ByteView bytes);

/// Parses an even number of hexadecimal digits, in upper or lower case.
std::optional<Bytes> from_hex(std::string_view text);

/// Returns the value of a hexadecimal digit, in upper or lower case.
std::optional<std::uint8_t> hex_digit(char digit);

}  // namespace quillomar::base
