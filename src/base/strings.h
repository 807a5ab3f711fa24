#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillomar::base {

/// Returns the string without surrounding Unicode whitespace.
std::string_view trim(std::string_view text);

/// Returns true if the string contains ASCII control characters.
bool has_control_characters(std::string_view text);

/// Converts ASCII letters to lower case.
std::string lower_case(std::string_view text);

/// Splits the string at Unicode whitespace.
std::vector<std::string_view> split_whitespace(std::string_view text);

/// Splits the string at commas and removes surrounding whitespace. Parts may be empty.
std::vector<std::string_view> split_list(std::string_view text);

/// Returns true if the string equals one of `words`, ignoring the case of ASCII letters.
bool equals_any_ignoring_case(std::string_view text, std::initializer_list<std::string_view> words);

/// Parses an unsigned integer: digits, optionally preceded by "+".
std::optional<std::uint64_t> parse_u64(std::string_view text, int radix = 10);

}  // namespace quillomar::base
