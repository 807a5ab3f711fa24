#include "host/files/file_names.h"

#include <algorithm>

#include "base/utf8.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;

bool is_control(char32_t character) { return character < 0x20 || (character >= 0x7F && character <= 0x9F); }
/// Has the text behind it run the other way.
bool turns_text(char32_t character) {
    return (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

std::string_view without_dots_around(std::string_view name) {
    const std::size_t first = name.find_first_not_of(" .");
    if (first == std::string_view::npos) return {};
    return name.substr(first, name.find_last_not_of(" .") - first + 1);
}

/// Some platforms open a device under these names, whatever stands behind the first dot.
bool is_device_name(std::string_view name) {
    std::string stem(name.substr(0, name.find('.')));
    std::ranges::transform(stem, stem.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
    if (stem == "CON" || stem == "PRN" || stem == "AUX" || stem == "NUL") return true;
    return stem.size() == 4 && (stem.starts_with("COM") || stem.starts_with("LPT")) && stem[3] >= '1' &&
           stem[3] <= '9';
}

}  // namespace

std::expected<std::string, FileDispatchError> sanitize_file_name(std::string_view name) {
    std::string kept;
    for (std::size_t at = 0; at < name.size();) {
        const auto [character, length] = base::code_point_at(name, at);
        const bool belongs = length > 0 && !is_control(character) && !turns_text(character) &&
                             character != '/' && character != '\\';
        if (belongs) kept += name.substr(at, length);
        at += std::max<std::size_t>(length, 1);
    }
    kept = without_dots_around(kept);
    if (kept.empty()) return fail(EmptySanitizedName{});
    if (is_device_name(kept)) return fail(UnsafeFileName{});
    return kept;
}

Outcome<FileDispatchError> validate_file_name(std::string_view name) {
    if (name.empty() || name == "." || name == ".." || name.find(':') != std::string_view::npos) {
        return fail(UnsafeFileName{});
    }
    TRY(const std::string sanitized, sanitize_file_name(name));
    if (sanitized != without_dots_around(name)) return fail(UnsafeFileName{});
    return {};
}

std::expected<std::vector<std::string>, FileDispatchError> sanitize_relative_path(std::string_view path) {
    std::vector<std::string> names;
    if (path.starts_with('/') || path.find('\0') != std::string_view::npos) {
        return fail(UnsafePathComponent{});
    }
    while (!path.empty()) {
        const std::size_t end = std::min(path.find('/'), path.size());
        const std::string_view name = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (name.empty() || name == ".") continue;
        if (name == "..") return fail(UnsafePathComponent{});
        TRY_DO(validate_file_name(name));
        names.emplace_back(name);
    }
    return names;
}

}  // namespace quillomar::host
