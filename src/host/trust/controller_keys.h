#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/suite.h"

/// Ed25519 keys and signatures as settings and documents spell them.
namespace quillomar::host {

/// A key of 64 hexadecimal digits.
std::expected<crypto::Ed25519PublicKey, std::string_view> parse_trusted_controller_key(std::string_view text);

/// Keys between commas; the error is that of the first bad one.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> parse_key_list(std::string_view text);

/// The key list in an environment variable; none when it is unset.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> key_list_setting(const char* variable);

/// A signature in base64.
std::optional<crypto::Signature> parse_signature(std::string_view text);

}  // namespace quillomar::host
