#include "base/strings.h"

#include <algorithm>
#include <charconv>

#include "base/utf8.h"

namespace quillomar::base {
namespace {

bool is_whitespace(char32_t c) {
    return (c >= 0x09 && c <= 0x0D) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
           (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F ||
           c == 0x3000;
}

char small(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

}  // namespace

bool has_control_characters(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

std::string lower_case(std::string_view text) {
    std::string lower(text);
    std::ranges::transform(lower, lower.begin(), small);
    return lower;
}

std::vector<std::string_view> split_whitespace(std::string_view text) {
    std::vector<std::string_view> words;
    std::size_t start = 0;
    auto end_word = [&](std::size_t end) {
        if (end > start) words.push_back(text.substr(start, end - start));
    };
    for (std::size_t at = 0; at < text.size();) {
        auto [value, length] = code_point_at(text, at);
        std::size_t next = at + (length == 0 ? 1 : length);
        if (length > 0 && is_whitespace(value)) {
            end_word(at);
            start = next;
        }
        at = next;
    }
    end_word(text.size());
    return words;
}

std::string_view trim(std::string_view text) {
    std::vector<std::string_view> words = split_whitespace(text);
    if (words.empty()) return {};
    return {words.front().data(), words.back().data() + words.back().size()};
}

std::vector<std::string_view> split_list(std::string_view text) {
    std::vector<std::string_view> parts;
    for (std::size_t at = 0; at <= text.size();) {
        const std::size_t comma = std::min(text.find(',', at), text.size());
        parts.push_back(trim(text.substr(at, comma - at)));
        at = comma + 1;
    }
    return parts;
}

bool equals_any_ignoring_case(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(
        words, [&](std::string_view word) { return std::ranges::equal(text, word, {}, small, small); });
}

std::optional<std::uint64_t> parse_u64(std::string_view text, int radix) {
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t value = 0;
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, value, radix);
    if (text.empty() || error != std::errc() || stop != end) return std::nullopt;
    return value;
}

}  // namespace quillomar::base
