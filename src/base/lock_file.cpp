#include "base/lock_file.h"

#include <fcntl.h>
#include <sys/file.h>

#include <thread>

#include "base/poll.h"

namespace quillomar::base {
namespace {

constexpr Duration kRetryAfter = 50ms;

}  // namespace

std::expected<AdvisoryLock, AdvisoryLock::Error> AdvisoryLock::acquire(const std::filesystem::path& path,
                                                                       std::optional<Duration> wait,
                                                                       mode_t mode) {
    auto file = open_file(path, O_RDWR | O_CREAT, mode);
    if (!file) return fail(Error(OpenFailed{file.error()}));
    std::optional<Instant> deadline = deadline_after(wait);
    while (true) {
        auto locked =
            retry_interrupted([&] { return ::flock(file->get(), LOCK_EX | (deadline ? LOCK_NB : 0)); });
        if (locked) return AdvisoryLock(*std::move(file));
        if (locked.error().kind() != IoErrorKind::WouldBlock) return fail(Error(LockFailed{locked.error()}));
        if (monotonic_now() >= *deadline) return fail(Error(Busy{}));
        std::this_thread::sleep_for(kRetryAfter);
    }
}

std::expected<LockFile, IoError> LockFile::create(const std::filesystem::path& path, mode_t mode) {
    TRY(FileDescriptor file, open_file(path, O_WRONLY | O_CREAT | O_EXCL, mode));
    return LockFile(std::move(file), path);
}

LockFile::~LockFile() {
    if (file_ && is_at(file_, path_)) ::unlink(path_.c_str());
}

}  // namespace quillomar::base
