#include "base/secret_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <cstdio>
#include <mutex>
#include <set>

#include "base/files.h"
#include "base/make_leaked.h"
#include "base/system_call.h"

namespace quillomar::base {
namespace {

constexpr mode_t kOwnerOnly = 0600;
constexpr std::string_view kHint =
    "The filesystem may not support Unix permissions (for example FAT/exFAT or some network mounts).";

Outcome<IoError> restrict_to_owner(const std::filesystem::path& path) {
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0) return fail(IoError::last());
    if ((status.st_mode & 077) == 0) return {};
    TRY_DO(retry_interrupted([&] { return ::chmod(path.c_str(), kOwnerOnly); }));
    return {};
}

/// Returns true for the first call with this path.
bool first_repair_warning_for(const std::filesystem::path& path) {
    static std::mutex warned_lock;
    static auto& warned = make_leaked<std::set<std::filesystem::path>>();
    std::lock_guard lock(warned_lock);
    return warned.insert(path).second;
}

}  // namespace

std::expected<FileDescriptor, IoError> create_new_secret_file(const std::filesystem::path& path) {
    auto file = open_file(path, O_WRONLY | O_CREAT | O_EXCL, kOwnerOnly);
    if (!file) {
        const IoError& error = file.error();
        if (error.kind() == IoErrorKind::AlreadyExists) return fail(error);
        return fail(IoError::custom(error.kind(), fmt::format("cannot create secret file {}: {}. {}",
                                                              path.string(), error.message(), kHint)));
    }
    if (auto restricted = retry_interrupted([&] { return ::fchmod(file->get(), kOwnerOnly); }); !restricted) {
        ::unlink(path.c_str());
        return fail(IoError::custom(
            restricted.error().kind(),
            fmt::format("refusing to store a secret in {}: it could not be made user-only ({}). {}",
                        path.string(), restricted.error().message(), kHint)));
    }
    return file;
}

void repair_secret_file_on_load(const std::filesystem::path& path, std::string_view label) {
    auto restricted = restrict_to_owner(path);
    if (restricted || !first_repair_warning_for(path)) return;
    fmt::print(
        stderr,
        "[identity] WARNING: could not restrict access to {} file {}: {}. It is still being used; it may be "
        "readable by other accounts on this machine.\n",
        label, path.string(), restricted.error().message());
}

}  // namespace quillomar::base
