#pragma once

#include <filesystem>

#include "client/account/account_error.h"
#include "client/account/sign_in_records.h"

/// The saved login: one file, sealed under a key that lies beside it, or comes from the environment. Whoever
/// calls these holds the file's lock.
namespace quillomar::client {

struct StoredSession {
    AccountSession session;
    int version = 0;  ///< 1 from older clients, else 2
    bool has_legacy_seed = false;
};

struct UnreadableSession {
    std::string text;
    /// Read completely, and of no use to anybody. Otherwise it may well be sound, and is kept.
    bool is_damaged = false;
};

/// Nothing when there is no file.
std::expected<std::optional<StoredSession>, UnreadableSession> read_stored_session_versioned(
    const std::filesystem::path& login_path);

/// Replaces the file, and takes back a logout. Killed at any moment, it leaves the old login or the new one.
Outcome<AccountError> write_login_file(const std::filesystem::path& login_path,
                                       const AccountSession& session);

}  // namespace quillomar::client
