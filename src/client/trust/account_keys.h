#pragma once

#include <expected>
#include <filesystem>
#include <string>

#include "client/trust/trust_records.h"
#include "transport/identity.h"

namespace quillomar::client {

/// Switches to the keys of this account, and returns the path of its device key, which may not exist yet. The
/// first account that signs in on this computer receives the existing keys. Pass an empty id if no user is
/// signed in; all keys are then unavailable.
std::expected<std::filesystem::path, transport::IdentityError> use_account_keys(
    const std::string& account_id);

/// Gives the signed-in account a separate device key. Call this if its device key belongs to another account,
/// which has used it before each account had its own. That account receives the key when it signs in again.
/// Fails if the signed-in account already has a separate key.
Outcome<TrustBridgeErrorInfo> leave_shared_device_key();

}  // namespace quillomar::client
