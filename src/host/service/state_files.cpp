#include "host/service/state_files.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/stored_file.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

constexpr Duration kLockWait = 3s;

fs::path store_lock_path(const fs::path& path) {
    std::string name = path.has_filename() ? path.filename().string() : "host_auth";
    return base::folder_of(path) / ("." + name + ".lock");
}

std::string told(std::string_view what, const fs::path& path, const base::IoError& error) {
    return fmt::format("{} {} 失败: {}", what, path.string(), error.message());
}

}  // namespace

std::expected<fs::path, std::string> state_path(const char* variable, std::string_view name) {
    auto path = base::state_file(variable, name);
    if (!path) return fail(std::string("未设置 HOME 环境变量"));
    return *path;
}

std::expected<base::FileLock, std::string> lock_state_file(const fs::path& path) {
    const fs::path lock_path = store_lock_path(path);
    if (auto made = base::create_folders(lock_path.parent_path()); !made)
        return fail(told("创建", lock_path.parent_path(), made.error()));
    auto lock = base::FileLock::acquire_by_creating(lock_path, kLockWait, 0666);
    if (lock) return *std::move(lock);
    if (auto* e = std::get_if<base::FileLock::OpenFailed>(&lock.error()))
        return fail(told("获取锁", lock_path, e->error));
    if (auto* e = std::get_if<base::FileLock::LockFailed>(&lock.error()))
        return fail(told("获取锁", lock_path, e->error));
    return fail(fmt::format("获取锁 {} 超时", lock_path.string()));
}

Outcome<std::string> write_private_file_atomic(const fs::path& path, ByteView bytes) {
    if (!path.has_parent_path()) return fail("路径无父目录: " + path.string());
    auto stored = base::store_file(path, bytes);
    if (stored) return {};
    const base::StoreError& failed = stored.error();
    switch (failed.step) {
        using enum base::StoreError::Step;
        case MakeFolder: return fail(told("创建", failed.path, failed.error));
        case Create: return fail(told("打开临时文件", failed.path, failed.error));
        case Write: return fail("写入临时文件失败: " + failed.error.message());
        case Flush: return fail("fsync 失败: " + failed.error.message());
        case Publish: break;
    }
    return fail("rename 落盘失败: " + failed.error.message());
}

}  // namespace quillomar::host
