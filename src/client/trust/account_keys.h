#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "transport/identity.h"

namespace quillomar::client {

/// Uses the keys of this account from now on, and returns the path of its device key, which may not exist
/// yet. The first account that signs in on this computer takes over the keys that are already there. Call it
/// with an empty id if nobody is signed in: then no account's keys can be used.
std::expected<std::filesystem::path, transport::IdentityError> use_account_keys(
    const std::string& account_id);

}  // namespace quillomar::client
