#include "pop/federation/restart_epoch.h"

#include <fmt/format.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/environment.h"
#include "base/stored_file.h"
#include "base/strings.h"

namespace quillomar::pop {
namespace {

using namespace restart_epoch_error;
using base::IoError;
using base::IoErrorKind;
using std::filesystem::path;

constexpr mode_t kOwnerOnly = 0600;
constexpr std::size_t kMaxFileBytes = 1 << 16;

std::unexpected<RestartEpochError> refuse(RestartEpochError error) {
    return std::unexpected(std::move(error));
}
std::unexpected<RestartEpochError> refuse(IoError error) { return refuse(Io{std::move(error)}); }

bool was_written_before_boot(const path& file) {
    struct stat status{};
    timespec now{}, since_boot{};
    if (::stat(file.c_str(), &status) != 0) return false;
    ::clock_gettime(CLOCK_REALTIME, &now);
    ::clock_gettime(CLOCK_BOOTTIME, &since_boot);
    return status.st_mtim.tv_sec < now.tv_sec - since_boot.tv_sec;
}

/// Returns true if the relay that created the lock file has ended without removing it.
bool is_stale(const path& lock_path) {
    const auto text = base::read_text_file(lock_path, kMaxFileBytes);
    if (!text) return false;
    const auto holder = base::parse_u64(base::trim(*text));
    // Relays write their process id immediately, but it can be lost if the disk is full or the power fails.
    if (!holder || *holder == 0 || *holder > INT32_MAX)
        return base::FileLock::older_than_10_seconds(lock_path);
    const auto pid = static_cast<pid_t>(*holder);
    return pid == ::getpid() || (::kill(pid, 0) != 0 && errno == ESRCH) || was_written_before_boot(lock_path);
}

std::expected<base::FileLock, RestartEpochError> take_lock(const path& lock_path) {
    auto lock = base::FileLock::acquire_by_creating(lock_path, 0s, kOwnerOnly, is_stale);
    if (!lock) {
        if (auto* failed = std::get_if<base::FileLock::OpenFailed>(&lock.error()))
            return refuse(failed->error);
        return refuse(Locked{lock_path});
    }
    // The lock is effective even if the process id can't be written.
    (void)base::write_all(lock->file(), bytes_of(fmt::format("{}\n", ::getpid())));
    (void)base::flush_to_disk(lock->file());
    return *std::move(lock);
}

std::expected<std::uint64_t, RestartEpochError> read_epoch(const path& file) {
    const auto text = base::read_text_file(file, kMaxFileBytes);
    if (!text && text.error().kind() == IoErrorKind::NotFound) return refuse(Missing{file});
    if (!text) return refuse(text.error());
    const auto epoch = base::parse_u64(base::trim(*text));
    if (!epoch) return refuse(Corrupt{file});
    if (*epoch == UINT64_MAX) return refuse(Overflow{});
    return *epoch;
}

}  // namespace

std::expected<RestartEpoch, RestartEpochError> advance_restart_epoch(const path& file) {
    TRY(base::FileLock lock, take_lock(path(file).replace_extension("lock")));
    TRY(const std::uint64_t last, read_epoch(file));
    const std::string next = fmt::format("{}\n", last + 1);
    if (auto written = base::store_file(file, bytes_of(next)); !written) return refuse(written.error().error);
    return RestartEpoch{last + 1, std::move(lock)};
}

path restart_epoch_path(const std::string& region) {
    if (auto configured = base::environment("QUILLOMAR_FED_RESTART_EPOCH_PATH")) return *configured;
    return "/var/lib/quillomar-pop/" + region + ".restart_epoch";
}

}  // namespace quillomar::pop
