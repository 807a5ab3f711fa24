#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillomar::base {

/// The text without the white space (Unicode's) around it.
std::string_view trim(std::string_view text);

/// Whether the text holds one of ASCII's.
bool has_control_characters(std::string_view text);

/// The text with small letters in place of ASCII's capital ones.
std::string lower_case(std::string_view text);

/// The words between runs of white space (Unicode's).
std::vector<std::string_view> split_whitespace(std::string_view text);

/// The parts between commas, without the white space around them; some may be empty.
std::vector<std::string_view> split_list(std::string_view text);

/// Whether the text is one of these words. Capital letters of ASCII count as small ones.
bool is_any_of(std::string_view text, std::initializer_list<std::string_view> words);

/// A whole unsigned number: digits only, after at most one "+".
std::optional<std::uint64_t> parse_u64(std::string_view text, int radix = 10);

}  // namespace quillomar::base
