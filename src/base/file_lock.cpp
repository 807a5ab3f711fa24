#include "base/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <thread>

#include "base/poll.h"

namespace quillomar::base {
namespace {

constexpr Duration kRetryAfter = 50ms;
constexpr Duration kAbandonedAfter = 10s;

/// False when another has the lock and we are not to wait for it.
std::expected<bool, FileLock::Error> lock(const FileDescriptor& file, bool wait) {
    auto locked = retry_interrupted([&] { return ::flock(file.get(), LOCK_EX | (wait ? 0 : LOCK_NB)); });
    if (locked) return true;
    if (locked.error().kind() == IoErrorKind::WouldBlock) return false;
    return fail(FileLock::Error(FileLock::LockFailed{locked.error()}));
}

/// A file from the future is one too.
bool is_abandoned(const FileDescriptor& file) {
    struct stat status {};
    if (::fstat(file.get(), &status) != 0) return false;
    auto made =
        std::chrono::seconds(status.st_mtim.tv_sec) + std::chrono::nanoseconds(status.st_mtim.tv_nsec);
    auto age = std::chrono::system_clock::now().time_since_epoch() - made;
    return age < 0s || age > kAbandonedAfter;
}

}  // namespace

std::expected<FileLock, FileLock::Error> FileLock::acquire(const std::filesystem::path& path,
                                                           std::optional<Duration> wait, mode_t mode) {
    auto file = open_file(path, O_RDWR | O_CREAT, mode);
    if (!file) return fail(Error(OpenFailed{file.error()}));
    std::optional<Instant> deadline = deadline_after(wait);
    while (true) {
        TRY(bool locked, lock(*file, !deadline));
        if (locked) return FileLock(*std::move(file));
        if (monotonic_now() >= *deadline) return fail(Error(Busy{}));
        std::this_thread::sleep_for(kRetryAfter);
    }
}

std::expected<FileLock, FileLock::Error> FileLock::acquire_by_creating(const std::filesystem::path& path,
                                                                       Duration wait, mode_t mode) {
    const Instant deadline = monotonic_now() + wait;
    while (true) {
        TRY(std::optional<FileLock> held, create_or_take_over(path, mode));
        if (held) return *std::move(held);
        if (monotonic_now() >= deadline) return fail(Error(Busy{}));
        std::this_thread::sleep_for(kRetryAfter);
    }
}

std::expected<std::optional<FileLock>, FileLock::Error> FileLock::create_or_take_over(
    const std::filesystem::path& path, mode_t mode) {
    auto file = open_file(path, O_RDWR | O_CREAT | O_EXCL, mode);
    const bool is_new = file.has_value();
    if (!is_new && file.error().kind() != IoErrorKind::AlreadyExists)
        return fail(Error(OpenFailed{file.error()}));
    if (!is_new) file = open_file(path, O_RDONLY | O_NOFOLLOW);
    if (!file) return std::nullopt;

    // Others lock a new file for a moment only, to judge it.
    TRY(bool locked, lock(*file, is_new));
    if (!locked || !is_at(*file, path) || !(is_new || is_abandoned(*file))) return std::nullopt;
    return FileLock(*std::move(file), path);
}

FileLock::~FileLock() {
    if (file_ && !removed_after_use_.empty() && is_at(file_, removed_after_use_))
        ::unlink(removed_after_use_.c_str());
}

}  // namespace quillomar::base
