#pragma once

#include <cstddef>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::base {

/// One character of a UTF-8 text with its length in bytes; length 0 where no valid character starts.
struct CodePoint {
    char32_t value = 0;
    std::size_t length = 0;
};

/// The character that starts at byte `at`, which lies inside the text.
CodePoint code_point_at(std::string_view text, std::size_t at);

bool is_utf8(std::string_view text);
inline bool is_utf8(ByteView bytes) { return is_utf8(text_of(bytes)); }

}  // namespace quillomar::base
