#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// The alphabet ("+/" or "-_"), and whether the string is padded with "=" to a multiple of four characters.
enum class Base64 { Standard, StandardUnpadded, Url, UrlUnpadded };

std::string to_base64(ByteView bytes, Base64 form = Base64::Standard);

/// Accepts exactly the output of to_base64() with the same `form`. The error is a message for the log.
std::expected<Bytes, std::string> from_base64(std::string_view text, Base64 form = Base64::Standard);

}  // namespace quillomar::base
