#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/suite.h"

/// Parses Ed25519 keys and signatures from settings and documents.
namespace quillomar::host {

/// Parses a key of 64 hexadecimal digits.
std::expected<crypto::Ed25519PublicKey, std::string_view> parse_trusted_controller_key(std::string_view text);

/// Parses comma-separated keys. Returns the error of the first invalid one.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> parse_key_list(std::string_view text);

/// Parses the keys in an environment variable. Returns an empty list if it isn't set.
std::expected<std::vector<crypto::Ed25519PublicKey>, std::string> key_list_setting(const char* variable);

/// Parses a signature in base64.
std::optional<crypto::Signature> parse_signature(std::string_view text);

}  // namespace quillomar::host
