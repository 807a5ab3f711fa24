#pragma once

#include <filesystem>

#include "client/account/account_error.h"
#include "client/account/login_tokens.h"
#include "client/account/sign_in_records.h"

/// The login that is kept when the app is closed. These functions may wait for other clients that use it, for
/// up to 5 seconds.
namespace quillomar::client {

/// Saves the session with its newest tokens. The saved login is updated whenever they are renewed.
Outcome<AccountError> save_session(const AccountSession& session, const std::filesystem::path& login_path);

struct RestoredLogin {
    AccountResult<AccountSession> session;
    /// The file also contained the TOTP secret of an older client, which has been removed.
    bool had_legacy_seed = false;
};
/// Loads the saved login. Removes it if it is damaged or older than the last logout.
RestoredLogin load_session_reporting(const std::filesystem::path& login_path);

/// Removes the saved login. Returns a message for each file that couldn't be removed.
AccountResult<std::vector<std::string>> discard_session_file_reporting(
    const std::filesystem::path& login_path);

/// Updates the tokens in the saved login. Does nothing if that login belongs to another sign-in.
Outcome<AccountError> update_saved_tokens(const std::filesystem::path& login_path,
                                          const LoginTokens& sign_in);

}  // namespace quillomar::client
