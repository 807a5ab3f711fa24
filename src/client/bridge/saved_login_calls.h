#pragma once

#include "client/account/account_error.h"
#include "client/bridge/account_records.h"

/// Loads and saves the login that is kept when the app is closed. The first call for a folder locks it until
/// the process ends, so that no other client of the same user can use it.
namespace quillomar::client::bridge {

AccountSessionResult account_load_session(const std::string& path);

/// Saves a login, or removes the saved one if the session has no tokens. If the login belongs to a different
/// user than before, revokes the access to unlocked keys.
Outcome<AccountError> account_save_session(const AccountSession& session, const std::string& path);

}  // namespace quillomar::client::bridge
