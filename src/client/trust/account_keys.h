#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "transport/identity.h"

namespace quillomar::client {

/// Switches to the keys of this account, and returns the path of its device key, which may not exist yet. The
/// first account that signs in on this computer receives the existing keys. Pass an empty id if no user is
/// signed in; all keys are then unavailable.
std::expected<std::filesystem::path, transport::IdentityError> use_account_keys(
    const std::string& account_id);

}  // namespace quillomar::client
