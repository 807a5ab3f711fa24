#pragma once

#include "client/account/account_error.h"
#include "client/bridge/account_records.h"

/// The login that is kept between runs. The first call for a folder takes it for this process; other clients
/// of the same user are kept out of it until the process ends.
namespace quillomar::client::bridge {

AccountSessionResult account_load_session(const std::string& path);

/// A session without tokens removes the saved login. Whenever it is somebody else's than before, nothing is
/// signed any more with the keys that were unlocked.
Outcome<AccountError> account_save_session(const AccountSession& session, const std::string& path);

}  // namespace quillomar::client::bridge
