#pragma once

#include "app/core/account/api_error.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// The profile in a reply of the account service: the body itself, or its "user".
ApiResult<client::bridge::UserProfile> parse_user_profile(const std::string& body);

/// May look after the account: its people and its devices. Nobody is none.
bool is_account_admin(const client::bridge::UserProfile* profile);

}  // namespace quillomar::app
