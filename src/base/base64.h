#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// The alphabet ("+/" or "-_") and whether the text is filled up with "=" to a multiple of four.
enum class Base64 { Standard, StandardUnpadded, Url, UrlUnpadded };

std::string to_base64(ByteView bytes, Base64 form = Base64::Standard);

/// Accepts exactly what to_base64() writes in the same form; the error is a text that says what is wrong.
std::expected<Bytes, std::string> from_base64(std::string_view text, Base64 form = Base64::Standard);

}  // namespace quillomar::base
