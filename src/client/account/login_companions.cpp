#include "client/account/login_companions.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/stored_file.h"
#include "base/utf8.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using base::FileLock;
using std::filesystem::path;

constexpr std::string_view kNoName = "session path needs a file name";

struct Description {
    std::string operator()(const FileLock::OpenFailed& failed) const {
        return "lock file cannot be opened: " + failed.error.message();
    }
    std::string operator()(FileLock::Busy) const {
        return "held by another Quillomar process for longer than the wait limit";
    }
    std::string operator()(const FileLock::LockFailed& failed) const {
        return "locking failed: " + failed.error.message();
    }
};

std::unexpected<AccountError> inaccessible(std::string_view what, const path& folder,
                                           const base::IoError& error) {
    return account_error(Kind::SessionStoreInaccessible,
                         fmt::format("{} {} ({})", what, folder.string(), error.message()));
}

}  // namespace

AccountResult<path> companion_path(const path& login_path, std::string_view suffix) {
    const std::string name = login_path.filename().string();
    if (name.empty() || name == "." || name == ".." || !base::is_utf8(name))
        return account_error(Kind::JsonError, std::string(kNoName));
    return login_path.parent_path() / (name + std::string(suffix));
}

bool verified_absent(const path& file) {
    struct stat status{};
    return ::lstat(file.c_str(), &status) != 0 && errno == ENOENT;
}

SessionLock lock_login_file(const path& login_path) {
    if (companion_path(login_path, ".lock")) return FileLock::acquire_to_change(login_path);
    const auto no_name = base::IoError::fixed(base::IoErrorKind::InvalidInput, kNoName);
    return fail(FileLock::Error(FileLock::OpenFailed{no_name}));
}

std::string describe(const FileLock::Error& error) { return std::visit(Description(), error); }

AccountResult<FileLock> acquire_instance_lock(const path& folder, Duration wait) {
    if (auto made = base::create_folders(folder); !made)
        return inaccessible("cannot create session directory", folder, made.error());
    auto lock =
        FileLock::acquire(folder / "client-instance.lock", wait, 0600, FileLock::IfUnsupported::Proceed);
    if (lock) return *std::move(lock);
    if (auto* failed = std::get_if<FileLock::OpenFailed>(&lock.error()))
        return inaccessible("cannot open instance lock in", folder, failed->error);
    if (auto* failed = std::get_if<FileLock::LockFailed>(&lock.error()))
        return inaccessible("cannot lock instance lock in", folder, failed->error);
    return account_error(Kind::AnotherInstanceRunning);
}

Outcome<AccountError> write_logged_out_tombstone(const path& login_path) {
    TRY(const path tombstone, companion_path(login_path, kTombstoneSuffix));
    const std::string seconds = std::to_string(base::unix_time_ms() / 1000);
    auto stored = base::store_file(tombstone, bytes_of(seconds));
    if (!stored) return account_error(Kind::NetworkError, stored.error().message());
    return {};
}

void write_totp_rebind_marker(const path& login_path) {
    const auto marker = companion_path(login_path, ".totp-rebind-required");
    if (!marker) return;
    auto file = base::open_file(*marker, O_WRONLY | O_CREAT, 0666);
    auto flushed = file ? base::flush_to_disk(*file) : fail(file.error());
    if (!flushed) {
        fmt::print(stderr, "[Quillomar][account] could not write TOTP re-bind marker ({})\n",
                   flushed.error().message());
    }
}

std::vector<std::string> sweep_stale_temp_files(const path& login_path) {
    const auto key_path = companion_path(login_path, kKeySuffix);
    if (!key_path) return {};
    std::vector<std::string> left = base::remove_stale_temporaries(login_path, 0s);
    for (std::string& text : base::remove_stale_temporaries(*key_path, 0s)) {
        if (std::ranges::find(left, text) == left.end()) left.push_back(std::move(text));
    }
    if (!left.empty()) {
        fmt::print(stderr, "[Quillomar][account] stale session temp files NOT removed: {}\n",
                   base::debug(left));
    }
    return left;
}

}  // namespace quillomar::client
