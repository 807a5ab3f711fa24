#pragma once

#include "app/core/account/api_error.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {

/// Reads the profile from a reply of the account service: from its "user" member, or from the body itself.
ApiResult<client::bridge::UserProfile> parse_user_profile(const std::string& body);

/// Returns true if this user may manage the account's users and devices. Returns false for nullptr.
bool is_account_admin(const client::bridge::UserProfile* profile);

}  // namespace quillomar::app
