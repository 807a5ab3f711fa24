#pragma once

#include <cstddef>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// A UTF-8 character and its length in bytes. The length is 0 if the bytes aren't a valid character.
struct CodePoint {
    char32_t value = 0;
    std::size_t length = 0;
};

/// Returns the character at the byte offset `at`, which must be inside the string.
CodePoint code_point_at(std::string_view text, std::size_t at);

bool is_utf8(std::string_view text);
inline bool is_utf8(ByteView bytes) { return is_utf8(text_of(bytes)); }

}  // namespace quillomar::base
