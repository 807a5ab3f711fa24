#include "host/service/state_files.h"

#include "base/environment.h"
#include "base/stored_file.h"

namespace quillomar::host {
namespace {

namespace fs = std::filesystem;

using platform::localize;
using platform::Text;

constexpr Duration kLockWait = 3s;

constexpr Text kNotCreated{"Cannot create {}: {}", "创建 {} 失败: {}", "無法建立 {}: {}"};
constexpr Text kNotLocked{"Cannot lock {}: {}", "获取锁 {} 失败: {}", "無法取得鎖定 {}: {}"};
constexpr Text kStillLocked{"Timed out while locking {}", "获取锁 {} 超时", "取得鎖定 {} 逾時"};
constexpr Text kNoFolder{"The path has no parent folder: {}", "路径无父目录: {}", "路徑沒有上層資料夾: {}"};
constexpr Text kNotOpened{"Cannot open the temporary file {}: {}", "打开临时文件 {} 失败: {}",
                          "無法開啟暫存檔 {}: {}"};
constexpr Text kNotWritten{"Cannot write the temporary file: {}", "写入临时文件失败: {}",
                           "無法寫入暫存檔: {}"};
constexpr Text kNotFlushed{"Cannot flush the file to the disk: {}", "fsync 失败: {}",
                           "無法將檔案寫入磁碟: {}"};
constexpr Text kNotRenamed{"Cannot replace the old file: {}", "rename 落盘失败: {}",
                           "無法以新檔取代舊檔: {}"};

fs::path store_lock_path(const fs::path& path) {
    std::string name = path.has_filename() ? path.filename().string() : "host_auth";
    return base::folder_of(path) / ("." + name + ".lock");
}

std::string file_error_text(const Text& text, const fs::path& path, const base::IoError& error) {
    return localize(text, path.string(), error.message());
}

}  // namespace

std::expected<fs::path, std::string> state_path(const char* variable, std::string_view name) {
    auto path = base::state_file(variable, name);
    if (!path) return fail(localize(kNoHome));
    return *path;
}

std::expected<base::FileLock, std::string> lock_state_file(const fs::path& path) {
    const fs::path lock_path = store_lock_path(path);
    if (auto made = base::create_folders(lock_path.parent_path()); !made)
        return fail(file_error_text(kNotCreated, lock_path.parent_path(), made.error()));
    auto lock = base::FileLock::acquire_by_creating(lock_path, kLockWait, 0666);
    if (lock) return *std::move(lock);
    if (auto* e = std::get_if<base::FileLock::OpenFailed>(&lock.error()))
        return fail(file_error_text(kNotLocked, lock_path, e->error));
    if (auto* e = std::get_if<base::FileLock::LockFailed>(&lock.error()))
        return fail(file_error_text(kNotLocked, lock_path, e->error));
    return fail(localize(kStillLocked, lock_path.string()));
}

Outcome<std::string> write_private_file_atomic(const fs::path& path, ByteView bytes) {
    if (!path.has_parent_path()) return fail(localize(kNoFolder, path.string()));
    auto stored = base::store_file(path, bytes);
    if (stored) return {};
    const base::StoreError& failed = stored.error();
    switch (failed.step) {
        using enum base::StoreError::Step;
        case MakeFolder: return fail(file_error_text(kNotCreated, failed.path, failed.error));
        case Create: return fail(file_error_text(kNotOpened, failed.path, failed.error));
        case Write: return fail(localize(kNotWritten, failed.error.message()));
        case Flush: return fail(localize(kNotFlushed, failed.error.message()));
        case Publish: break;
    }
    return fail(localize(kNotRenamed, failed.error.message()));
}

}  // namespace quillomar::host
