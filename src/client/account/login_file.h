#pragma once

#include <filesystem>

#include "client/account/account_error.h"
#include "client/account/sign_in_records.h"

/// Reads and writes the saved login. It is encrypted with a key from the file next to it, or from the
/// environment. The caller must hold the lock of the login.
namespace quillomar::client {

struct StoredSession {
    AccountSession session;
    int version = 0;  ///< 1 for logins of older clients, otherwise 2
    bool has_legacy_seed = false;
};

struct UnreadableSession {
    std::string text;
    /// True if the file could be read completely, but is useless. Otherwise it may be intact, and must be
    /// kept.
    bool is_damaged = false;
};

/// Returns std::nullopt if the file doesn't exist.
std::expected<std::optional<StoredSession>, UnreadableSession> read_stored_session_versioned(
    const std::filesystem::path& login_path);

/// Replaces the file and removes the logout marker. If the process is killed, either the old login or the new
/// one remains.
Outcome<AccountError> write_login_file(const std::filesystem::path& login_path,
                                       const AccountSession& session);

}  // namespace quillomar::client
