#pragma once

#include <filesystem>
#include <vector>

#include "base/file_lock.h"
#include "client/account/account_error.h"

/// The files next to the saved login, whose names are derived from it.
namespace quillomar::client {

/// Returns the path of a companion file: "account-session.json" and ".key" result in
/// "account-session.json.key".
AccountResult<std::filesystem::path> companion_path(const std::filesystem::path& login_path,
                                                    std::string_view suffix);
inline constexpr std::string_view kKeySuffix = ".key";
/// Marks that the user has signed out. Otherwise a login that an older client writes again would sign them
/// in.
inline constexpr std::string_view kTombstoneSuffix = ".logged-out";
/// Once a login of version 2 was saved, logins of version 1 are ignored.
inline constexpr std::string_view kV2OnlySuffix = ".v2-only";

/// Returns true only if it is certain that the file doesn't exist.
bool verified_absent(const std::filesystem::path& path);

/// Must be held while the saved login is read or written. lock_login_file() blocks for up to 5 seconds.
using SessionLock = std::expected<base::FileLock, base::FileLock::Error>;
SessionLock lock_login_file(const std::filesystem::path& login_path);
/// Returns a description of the error.
std::string describe(const base::FileLock::Error& error);

/// Prevents other clients from using the folder, which is created if necessary. Blocks for up to `wait`.
AccountResult<base::FileLock> acquire_instance_lock(const std::filesystem::path& folder, Duration wait);

Outcome<AccountError> write_logged_out_tombstone(const std::filesystem::path& login_path);
/// Notifies the user interface that the second factor must be set up again.
void write_totp_rebind_marker(const std::filesystem::path& login_path);
/// Removes temporary files that were left when the login or its key was being written. Call this only while
/// holding the lock. Returns a message for each file that couldn't be removed.
std::vector<std::string> sweep_stale_temp_files(const std::filesystem::path& login_path);

}  // namespace quillomar::client
