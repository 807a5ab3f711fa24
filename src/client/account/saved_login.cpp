#include "client/account/saved_login.h"

#include <fcntl.h>
#include <fmt/format.h>

#include "base/files.h"
#include "client/account/account_service.h"
#include "client/account/login_companions.h"
#include "client/account/login_file.h"

namespace quillomar::client {
namespace {

using Kind = AccountError::Kind;
using base::FileLock;
using std::filesystem::path;

std::unexpected<AccountError> lock_unavailable(const SessionLock& lock) {
    return account_error(Kind::SessionLockUnavailable, describe(lock.error()));
}

bool certainly_absent(const AccountResult<path>& file) { return file && verified_absent(*file); }

/// Empties the file. Returns false if that fails.
bool emptied(const path& file) {
    const auto opened = base::open_file(file, O_WRONLY | O_TRUNC);
    std::error_code unknown;
    return opened && base::flush_to_disk(*opened) && std::filesystem::file_size(file, unknown) == 0;
}

/// Removes the file, or at least empties it. Returns false if both fail.
bool removed(const path& file) {
    ::unlink(file.c_str());
    return verified_absent(file) || emptied(file);
}

/// Restores a saved login. Holds its lock in the meantime, if it could be acquired.
class LoginRestorer {
 public:
    explicit LoginRestorer(const path& login_path) : path_(login_path), lock_(lock_login_file(login_path)) {}

    RestoredLogin restore() {
        if (lock_) sweep_stale_temp_files(path_);
        auto stored = read_stored_session_versioned(path_);
        if (!stored) return {give_up(stored.error())};
        if (!*stored) return {account_error(Kind::NoSessionFile)};
        const bool has_seed = (*stored)->has_legacy_seed;
        return {adopt(**stored), has_seed};
    }

 private:
    /// Returns true if another client may be using the file. If the lock file can't even be opened, no client
    /// holds it.
    bool store_is_busy() const {
        return !lock_ && !std::holds_alternative<FileLock::OpenFailed>(lock_.error());
    }

    std::unexpected<AccountError> give_up(const UnreadableSession& unreadable) {
        if (store_is_busy()) {
            fmt::print(
                stderr,
                "[Quillomar][account] session file unusable ({}) but the store is busy; not cleaning up "
                "now\n",
                unreadable.text);
            return lock_unavailable(lock_);
        }
        if (!unreadable.is_damaged) return account_error(Kind::SessionStoreInaccessible, unreadable.text);
        fmt::print(stderr, "[Quillomar][account] session file unusable ({}); removing it (N-01)\n",
                   unreadable.text);
        return destroy(Kind::SessionFileRemoved, Kind::SessionFileNotRemoved);
    }

    AccountResult<AccountSession> adopt(StoredSession& stored) {
        const bool is_signed_out = !stored.session.has_token() && stored.version == 2;
        const bool is_stale =
            (!is_signed_out && !certainly_absent(companion_path(path_, kTombstoneSuffix))) ||
            (stored.version == 1 && !certainly_absent(companion_path(path_, kV2OnlySuffix)));
        if ((is_stale || stored.has_legacy_seed) && store_is_busy()) return lock_unavailable(lock_);
        if (stored.has_legacy_seed) write_totp_rebind_marker(path_);
        if (is_stale) {
            fmt::print(stderr,
                       "[Quillomar][account] stale session file (after logout / migration boundary); not "
                       "adopting it\n");
            if (!stored.has_legacy_seed)
                return destroy(Kind::SessionFileRemoved, Kind::SessionFileNotRemoved);
            return destroy(Kind::LegacySessionRemoved, Kind::LegacySeedNotRemoved);
        }
        if (stored.has_legacy_seed) TRY_DO(remove_seed(stored.session));
        return std::move(stored.session);
    }

    /// Saves the login again without the seed. If that fails, removes the login.
    Outcome<AccountError> remove_seed(const AccountSession& session) {
        const auto rewritten =
            lock_ ? write_login_file(path_, session)
                  : account_error(Kind::SessionLockUnavailable, "rewrite skipped without the session lock");
        if (rewritten) {
            const auto stored = read_stored_session_versioned(path_);
            if (stored && *stored && !(*stored)->has_legacy_seed) return {};
        }
        fmt::print(
            stderr,
            "[Quillomar][account] N-01: could not rewrite legacy session without TOTP seed ({}); removing "
            "it\n",
            rewritten ? "the seed is still there" : rewritten.error().message());
        return destroy(Kind::LegacySessionRemoved, Kind::LegacySeedNotRemoved);
    }

    std::unexpected<AccountError> destroy(Kind done, Kind failed) {
        if (!removed(path_)) return account_error(failed, path_.string());
        if (const auto key_path = companion_path(path_, kKeySuffix)) ::unlink(key_path->c_str());
        return account_error(done);
    }

    const path& path_;
    const SessionLock lock_;
};

/// Overwrites a login that can't be removed with one that has no tokens.
bool overwrite_without_tokens(const path& login_path) {
    if (!write_login_file(login_path, AccountSession{.base_url = normalize_base_url("")})) return false;
    const auto stored = read_stored_session_versioned(login_path);
    return stored && *stored && !(*stored)->session.has_token();
}

void set_tokens(AccountSession& session, TokenPair tokens) {
    session.access_token = std::move(tokens.access);
    session.refresh_token = std::move(tokens.refresh);
}

}  // namespace

Outcome<AccountError> save_session(const AccountSession& session, const path& login_path) {
    const auto sign_in = LoginTokens::of({session.access_token, session.refresh_token});
    sign_in->set_saved_at(login_path);
    const SessionLock lock = lock_login_file(login_path);
    if (!lock) return lock_unavailable(lock);
    AccountSession newest = session;
    newest.base_url = normalize_base_url(session.base_url);
    TokenPair tokens;
    do {  // the tokens may be renewed in the meantime
        tokens = sign_in->newest();
        set_tokens(newest, tokens);
        TRY_DO(write_login_file(login_path, newest));
    } while (sign_in->newest() != tokens);
    return {};
}

RestoredLogin load_session_reporting(const path& login_path) {
    RestoredLogin restored = LoginRestorer(login_path).restore();
    if (restored.session) restored.session->base_url = normalize_base_url(restored.session->base_url);
    if (restored.session && restored.session->has_token()) {
        AccountSession& session = *restored.session;
        const auto sign_in = LoginTokens::of({session.access_token, session.refresh_token});
        sign_in->set_saved_at(login_path);
        set_tokens(session, sign_in->newest());
    }
    return restored;
}

AccountResult<std::vector<std::string>> discard_session_file_reporting(const path& login_path) {
    const SessionLock lock = lock_login_file(login_path);
    if (!lock) {
        return account_error(
            Kind::LocalLogoutIncomplete,
            fmt::format("{} (not touched: {}; retry)", login_path.string(), describe(lock.error())));
    }
    std::vector<std::string> residues;
    if (auto written = write_logged_out_tombstone(login_path); !written) {
        residues.push_back(
            fmt::format("logged-out marker not written ({}); a still-running older Quillomar could re-save "
                        "its copy of this "
                        "login",
                        written.error().message()));
    }
    TRY(const path key_path, companion_path(login_path, kKeySuffix));
    if (removed(login_path)) {
        ::unlink(key_path.c_str());
        if (!verified_absent(key_path)) residues.push_back("key file not removed: " + key_path.string());
    } else {
        const bool is_neutral = overwrite_without_tokens(login_path);
        if (auto written = write_logged_out_tombstone(login_path); !written) {
            residues.push_back(
                fmt::format("logged-out marker not rewritten ({})", written.error().message()));
        }
        if (!is_neutral) return account_error(Kind::LocalLogoutIncomplete, login_path.string());
    }
    for (std::string& text : sweep_stale_temp_files(login_path)) residues.push_back(std::move(text));
    return residues;
}

Outcome<AccountError> update_saved_tokens(const path& login_path, const LoginTokens& sign_in) {
    const SessionLock lock = lock_login_file(login_path);
    if (!lock) return lock_unavailable(lock);
    auto stored = read_stored_session_versioned(login_path);
    if (!stored) return account_error(Kind::SessionStoreInaccessible, stored.error().text);
    if (!*stored || !certainly_absent(companion_path(login_path, kTombstoneSuffix))) return {};
    AccountSession& session = (*stored)->session;
    if (!sign_in.has_had(session.refresh_token)) return {};
    set_tokens(session, sign_in.newest());
    return write_login_file(login_path, session);
}

}  // namespace quillomar::client
