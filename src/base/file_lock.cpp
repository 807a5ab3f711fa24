#include "base/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>

#include <thread>

#include "base/poll.h"

namespace quillomar::base {
namespace {

constexpr Duration kRetryAfter = 50ms;

using IfUnsupported = FileLock::IfUnsupported;

bool is_unsupported(const IoError& error) {
    return error.code() == ENOLCK || error.code() == ENOSYS || error.code() == EOPNOTSUPP;
}

/// Returns false if the file is locked and `wait` is false.
std::expected<bool, FileLock::Error> lock(const FileDescriptor& file, bool wait,
                                          IfUnsupported if_unsupported) {
    auto locked = retry_interrupted([&] { return ::flock(file.get(), LOCK_EX | (wait ? 0 : LOCK_NB)); });
    if (locked || (if_unsupported == IfUnsupported::Proceed && is_unsupported(locked.error()))) return true;
    if (locked.error().kind() == IoErrorKind::WouldBlock) return false;
    return fail(FileLock::Error(FileLock::LockFailed{locked.error()}));
}

/// Locks the file while it checks it, so that a process can't remove a lock file that another one has just
/// created.
bool remove_if(const std::function<bool(const std::filesystem::path&)>& is_abandoned,
               const std::filesystem::path& path) {
    auto file = open_file(path, O_RDONLY | O_NOFOLLOW);
    if (!file || !lock(*file, false, IfUnsupported::Proceed).value_or(false)) return false;
    return is_at(*file, path) && is_abandoned(path) && ::unlink(path.c_str()) == 0;
}

}  // namespace

std::expected<FileLock, FileLock::Error> FileLock::acquire(const std::filesystem::path& path, Duration wait,
                                                           mode_t mode, IfUnsupported if_unsupported) {
    auto file = open_file(path, O_RDWR | O_CREAT, mode);
    if (!file) return fail(Error(OpenFailed{file.error()}));
    const Instant deadline = monotonic_now() + wait;
    while (true) {
        TRY(bool locked, lock(*file, false, if_unsupported));
        if (locked) return FileLock(*std::move(file));
        if (monotonic_now() >= deadline) return fail(Error(Busy{}));
        std::this_thread::sleep_for(kRetryAfter);
    }
}

std::expected<FileLock, FileLock::Error> FileLock::acquire_to_change(const std::filesystem::path& stored,
                                                                     mode_t mode) {
    return acquire(stored.string() + ".lock", 5s, mode, IfUnsupported::Proceed);
}

std::expected<FileLock, FileLock::Error> FileLock::acquire_by_creating(
    const std::filesystem::path& path, Duration wait, mode_t mode,
    const std::function<bool(const std::filesystem::path&)>& is_abandoned) {
    const Instant deadline = monotonic_now() + wait;
    while (true) {
        auto file = open_file(path, O_RDWR | O_CREAT | O_EXCL, mode);
        if (file) {
            // blocks only while another process checks the file
            TRY_DO(lock(*file, true, IfUnsupported::Proceed));
            if (is_at(*file, path)) return FileLock(*std::move(file), path);
        } else if (file.error().kind() != IoErrorKind::AlreadyExists) {
            return fail(Error(OpenFailed{file.error()}));
        } else if (!remove_if(is_abandoned, path)) {
            if (monotonic_now() >= deadline) return fail(Error(Busy{}));
            std::this_thread::sleep_for(kRetryAfter);
        }
    }
}

bool FileLock::older_than_10_seconds(const std::filesystem::path& path) {
    std::error_code gone;
    auto made = std::filesystem::last_write_time(path, gone);
    auto age = std::filesystem::file_time_type::clock::now() - made;
    return !gone && (age < 0s || age > 10s);
}

FileLock::~FileLock() {
    if (file_ && !removed_after_use_.empty() && is_at(file_, removed_after_use_))
        ::unlink(removed_after_use_.c_str());
}

}  // namespace quillomar::base
