#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/suite.h"

/// Ed25519 keys as settings spell them.
namespace quillomar::host {

/// A key of 64 hexadecimal digits.
std::expected<crypto::Ed25519PublicKey, std::string_view> parse_trusted_controller_key(std::string_view text);

/// Keys between commas; the error is that of the first bad one.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> parse_key_list(std::string_view text);

/// The key list in an environment variable; none when it is unset.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> key_list_setting(const char* variable);

}  // namespace quillomar::host
