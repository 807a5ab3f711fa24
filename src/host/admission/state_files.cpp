#include "host/admission/state_files.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <thread>

#include "base/environment.h"
#include "base/files.h"
#include "base/secret_file.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr int kLockAttempts = 60;
constexpr Duration kLockRetryAfter = 50ms;
constexpr auto kLockAbandonedAfter = 10s;

fs::path store_lock_path(const fs::path& path) {
    std::string name = path.has_filename() ? path.filename().string() : "host_auth";
    return base::folder_of(path) / ("." + name + ".lock");
}

/// Removes a lock whose holder is gone. Processes judge it one after another, so that none removes the lock
/// that another has just taken over.
bool remove_if_abandoned(const fs::path& lock) {
    auto file = base::open_file(lock, O_RDONLY | O_NOFOLLOW);
    if (!file || ::flock(file->get(), LOCK_EX) != 0) return false;
    struct stat judged {};
    if (::fstat(file->get(), &judged) != 0 || !base::is_at(*file, lock)) return false;
    auto taken =
        std::chrono::seconds(judged.st_mtim.tv_sec) + std::chrono::nanoseconds(judged.st_mtim.tv_nsec);
    auto age = std::chrono::system_clock::now().time_since_epoch() - taken;
    if (age >= 0s && age <= kLockAbandonedAfter) return false;
    return ::unlink(lock.c_str()) == 0;
}

Outcome<std::string> create_folder(const fs::path& folder) {
    auto created = base::create_folders(folder);
    if (created) return {};
    return fail(fmt::format("创建 {} 失败: {}", folder.string(), created.error().message()));
}

auto failure(std::string_view what, const base::IoError& error) {
    return fail(fmt::format("{}: {}", what, error.message()));
}

}  // namespace

std::expected<fs::path, std::string> state_path(const char* variable, std::string_view name) {
    auto path = base::state_file(variable, name);
    if (!path) return fail(std::string("未设置 HOME 环境变量"));
    return *path;
}

std::expected<base::LockFile, std::string> lock_state_file(const fs::path& path) {
    fs::path lock = store_lock_path(path);
    TRY_DO(create_folder(lock.parent_path()));
    for (int attempt = 0; attempt < kLockAttempts; ++attempt) {
        auto held = base::LockFile::create(lock, 0666);
        if (held) return *std::move(held);
        if (held.error().kind() != base::IoErrorKind::AlreadyExists)
            return failure(fmt::format("获取锁 {} 失败", lock.string()), held.error());
        if (!remove_if_abandoned(lock)) std::this_thread::sleep_for(kLockRetryAfter);
    }
    return fail(fmt::format("获取锁 {} 超时", lock.string()));
}

Outcome<std::string> write_private_file_atomic(const fs::path& path, ByteView bytes) {
    if (!path.has_parent_path()) return fail("路径无父目录: " + path.string());
    TRY_DO(create_folder(path.parent_path()));
    fs::path temporary = base::temporary_name(path);
    auto file = base::create_new_secret_file(temporary);
    if (!file) return failure(fmt::format("打开临时文件 {} 失败", temporary.string()), file.error());
    base::PendingFile pending(*std::move(file), temporary, path);
    if (auto written = base::write_all(pending.file(), bytes); !written)
        return failure("写入临时文件失败", written.error());
    if (auto flushed = base::flush_to_disk(pending.file()); !flushed)
        return failure("fsync 失败", flushed.error());
    if (auto published = pending.publish(); !published) return failure("rename 落盘失败", published.error());
    return {};
}

}  // namespace quillomar::host
