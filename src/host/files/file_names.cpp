#include "host/files/file_names.h"

#include <algorithm>

#include "base/file_name.h"

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;

}  // namespace

std::expected<std::string, FileDispatchError> sanitize_file_name(std::string_view name) {
    std::string kept = base::plain_file_name(name, "/\\");
    if (kept.empty()) return fail(EmptySanitizedName{});
    if (base::is_device_name(kept)) return fail(UnsafeFileName{});
    return kept;
}

Outcome<FileDispatchError> validate_file_name(std::string_view name) {
    if (name.empty() || name == "." || name == ".." || name.find(':') != std::string_view::npos) {
        return fail(UnsafeFileName{});
    }
    TRY(const std::string sanitized, sanitize_file_name(name));
    if (sanitized != base::without_dots_around(name)) return fail(UnsafeFileName{});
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
