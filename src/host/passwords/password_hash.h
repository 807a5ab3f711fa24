#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "base/bytes.h"

/// Hashes passwords for storage, with Argon2id in the PHC string format.
namespace quillomar::host {

std::expected<std::string, std::string_view> hash_password_argon2id(ByteView secret);

/// Returns false if the secret doesn't match or the string isn't a valid hash.
bool verify_phc_string(ByteView secret, const std::string& phc);

}  // namespace quillomar::host
