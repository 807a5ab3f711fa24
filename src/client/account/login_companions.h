#pragma once

#include <filesystem>
#include <vector>

#include "base/file_lock.h"
#include "client/account/account_error.h"

/// The files beside the saved login, named after it.
namespace quillomar::client {

/// "account-session.json" and ".key" make "account-session.json.key".
AccountResult<std::filesystem::path> companion_of(const std::filesystem::path& login_path,
                                                  std::string_view suffix);
inline constexpr std::string_view kKeySuffix = ".key";
/// Whoever signed out on purpose isn't signed in again by a login that an older client brings back.
inline constexpr std::string_view kTombstoneSuffix = ".logged-out";
/// Once a login of version 2 was saved, none of version 1 counts.
inline constexpr std::string_view kV2OnlySuffix = ".v2-only";

/// True only when it is certain that nothing is there.
bool verified_absent(const std::filesystem::path& path);

/// Whoever reads or writes the saved login has this. It is waited for for 5 seconds.
using SessionLock = std::expected<base::FileLock, base::FileLock::Error>;
SessionLock lock_login_file(const std::filesystem::path& login_path);
/// Why it isn't held.
std::string describe(const base::FileLock::Error& error);

/// Keeps other clients away from a folder, which is created when it is missing.
AccountResult<base::FileLock> acquire_instance_lock(const std::filesystem::path& folder, Duration wait);

Outcome<AccountError> write_logged_out_tombstone(const std::filesystem::path& login_path);
/// Tells the UI that the second factor is to be set up anew.
void write_totp_rebind_marker(const std::filesystem::path& login_path);
/// Removes what interrupted writers of the login and its key have left. Only for who holds the lock. Gives a
/// text for each problem.
std::vector<std::string> sweep_stale_temp_files(const std::filesystem::path& login_path);

}  // namespace quillomar::client
