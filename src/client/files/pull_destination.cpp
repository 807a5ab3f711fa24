#include "client/files/pull_destination.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/statvfs.h>

#include <limits>

#include "base/file_name.h"

namespace quillomar::client {
namespace {

using transport::connect_error::Io;
using transport::connect_error::Protocol;

constexpr std::uint64_t kLeftFree = 128 << 20;
constexpr int kMostPartialFiles = 1000;  // of one name

}  // namespace

std::expected<std::string, transport::ConnectError> sanitize_pull_basename(std::string_view name) {
    std::string kept = base::plain_file_name(name, "/:\\");
    if (kept.empty()) return fail(Protocol{"unsafe pull destination name"});
    if (base::is_device_name(kept)) return fail(Protocol{"reserved pull destination name"});
    return kept;
}

std::expected<base::PendingFile, transport::ConnectError> create_partial_file(
    const std::filesystem::path& folder, const std::string& name) {
    if (auto created = base::create_folders(folder, 0777); !created) return fail(Io{created.error()});
    std::error_code ignored;
    if (std::filesystem::exists(std::filesystem::symlink_status(folder / name, ignored))) {
        return fail(Protocol{"pull destination already exists"});
    }
    for (int number = 1;; ++number) {
        std::filesystem::path partial =
            folder / (number == 1 ? name + ".part" : fmt::format("{}.{}.part", name, number));
        auto file = base::open_file(partial, O_WRONLY | O_CREAT | O_EXCL, 0666);
        if (file) return base::PendingFile(*std::move(file), std::move(partial), folder / name);
        const bool taken = file.error().kind() == base::IoErrorKind::AlreadyExists;
        if (!taken || number == kMostPartialFiles) return fail(Io{file.error()});
    }
}

Outcome<transport::ConnectError> preflight_destination_space(const std::filesystem::path& folder,
                                                             std::uint64_t file_size) {
    struct statvfs disk {};
    if (::statvfs(folder.c_str(), &disk) != 0) return fail(Protocol{"destination disk preflight failed"});
    constexpr std::uint64_t kMax = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t wanted = file_size > kMax - kLeftFree ? kMax : file_size + kLeftFree;
    std::uint64_t free = 0;
    const bool more_than_counts = __builtin_mul_overflow(disk.f_bavail, disk.f_frsize, &free);
    if (!more_than_counts && free < wanted) {
        return fail(Protocol{"destination disk free below file limit"});
    }
    return {};
}

}  // namespace quillomar::client
