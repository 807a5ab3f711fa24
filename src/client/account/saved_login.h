#pragma once

#include <filesystem>

#include "client/account/account_error.h"
#include "client/account/login_tokens.h"
#include "client/account/sign_in_records.h"

/// The login that a computer keeps between runs: saved, restored and given up. These calls wait for other
/// clients, for 5 seconds at most.
namespace quillomar::client {

/// Saves the session with its newest tokens. Whenever they are renewed, the saved login follows.
Outcome<AccountError> save_session(const AccountSession& session, const std::filesystem::path& login_path);

struct RestoredLogin {
    AccountResult<AccountSession> session;
    /// The file also held the secret of the second factor, which is gone now.
    bool had_legacy_seed = false;
};
/// Removes a login that nobody can use, and one from before a logout.
RestoredLogin load_session_reporting(const std::filesystem::path& login_path);

/// Signs out on this computer. Gives a text for each trace that is left.
AccountResult<std::vector<std::string>> discard_session_file_reporting(
    const std::filesystem::path& login_path);

/// Puts the newest tokens of a sign-in into the saved login, if that is still its own.
Outcome<AccountError> update_saved_tokens(const std::filesystem::path& login_path,
                                          const LoginTokens& sign_in);

}  // namespace quillomar::client
