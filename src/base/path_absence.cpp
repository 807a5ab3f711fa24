#include "base/path_absence.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <optional>

#include "base/system_call.h"

namespace quillomar::base {
namespace {

enum class Found { Nothing, Something, Link, DanglingLink };

std::expected<Found, IoError> look_at(const std::filesystem::path& path) {
    struct stat status{};
    auto looked = retry_interrupted([&] { return ::lstat(path.c_str(), &status); });
    if (!looked && looked.error().kind() == IoErrorKind::NotFound) return Found::Nothing;
    if (!looked) return fail(looked.error());
    if (!S_ISLNK(status.st_mode)) return Found::Something;

    auto followed = retry_interrupted([&] { return ::stat(path.c_str(), &status); });
    if (!followed && followed.error().kind() == IoErrorKind::NotFound) return Found::DanglingLink;
    if (!followed) return fail(followed.error());
    return Found::Link;
}

std::unexpected<std::string> undecided(const std::filesystem::path& path, const IoError& error) {
    return fail(fmt::format("cannot tell whether {} exists: {}", path.string(), error.message()));
}

/// Returns the parent folder, or std::nullopt for the root.
std::optional<std::filesystem::path> level_above(const std::filesystem::path& path) {
    auto above = path.parent_path();
    if (above == path) return std::nullopt;
    return above;
}

}  // namespace

std::expected<bool, std::string> check_path_absent(const std::filesystem::path& path) {
    auto found = look_at(path);
    if (!found) return undecided(path, found.error());
    if (*found == Found::DanglingLink) {
        return fail(fmt::format("{} is a dangling symlink (its target is missing)", path.string()));
    }
    if (*found != Found::Nothing) return false;

    for (auto above = level_above(path); above; above = level_above(*above)) {
        if (above->empty())
            return true;  // a relative path: everything down from the working folder is missing
        found = look_at(*above);
        if (!found) return undecided(*above, found.error());
        if (*found == Found::DanglingLink) {
            return fail(fmt::format("{} is under {}, a dangling symlink (its target is missing)",
                                    path.string(), above->string()));
        }
        if (*found != Found::Nothing) return true;
    }
    return fail(
        fmt::format("cannot tell whether {} exists: none of its parent directories exist, not even the root "
                    "(disconnected drive or network share?)",
                    path.string()));
}

}  // namespace quillomar::base
