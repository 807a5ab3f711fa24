#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/bytes.h"

/// Passwords as they are kept: Argon2id hashes in the PHC string format.
namespace quillomar::host {

std::expected<std::string, std::string_view> hash_password_argon2id(ByteView secret);

/// False for every secret when the text isn't such a hash.
bool verify_phc_string(ByteView secret, const std::string& phc);

}  // namespace quillomar::host
