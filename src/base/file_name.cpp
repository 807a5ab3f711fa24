#include "base/file_name.h"

#include <algorithm>

#include "base/strings.h"
#include "base/utf8.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kMaxNameBytes = 255;

bool is_control(char32_t character) { return character < 0x20 || (character >= 0x7F && character <= 0x9F); }

}  // namespace

bool is_bidi_control(char32_t character) {
    return (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

std::string plain_file_name(std::string_view name, std::string_view forbidden) {
    std::string kept;
    for (std::size_t at = 0; at < name.size();) {
        const auto [character, length] = code_point_at(name, at);
        const std::string_view text = name.substr(at, length);
        const bool belongs = length > 0 && !is_control(character) && !is_bidi_control(character) &&
                             forbidden.find(text) == std::string_view::npos;
        if (belongs) kept += text;
        at += std::max<std::size_t>(length, 1);
    }
    return std::string(without_dots_around(kept));
}

std::string with_suffix(std::string_view name, std::string_view suffix) {
    std::size_t kept = std::min(name.size(), kMaxNameBytes - suffix.size());
    const auto is_inside_character = [&] { return kept < name.size() && (name[kept] & 0xC0) == 0x80; };
    while (kept > 0 && is_inside_character()) --kept;
    return std::string(name.substr(0, kept)) + std::string(suffix);
}

std::string_view without_dots_around(std::string_view name) {
    const std::size_t first = name.find_first_not_of(" .");
    if (first == std::string_view::npos) return {};
    return name.substr(first, name.find_last_not_of(" .") - first + 1);
}

bool is_device_name(std::string_view name) {
    const std::string_view stem = name.substr(0, name.find('.'));
    if (equals_any_ignoring_case(stem, {"CON", "PRN", "AUX", "NUL"})) return true;
    return stem.size() == 4 && equals_any_ignoring_case(stem.substr(0, 3), {"COM", "LPT"}) &&
           stem[3] >= '1' && stem[3] <= '9';
}

}  // namespace quillomar::base
