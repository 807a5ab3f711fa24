#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// Lower-case hexadecimal, two digits a byte.
std::string to_hex(ByteView bytes);

/// The bytes that an even number of hexadecimal digits spells, upper or lower case.
std::optional<Bytes> from_hex(std::string_view text);

/// The value of one hexadecimal digit, upper or lower case.
std::optional<std::uint8_t> hex_digit(char digit);

}  // namespace quillomar::base
