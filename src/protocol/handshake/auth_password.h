#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "base/bytes.h"
#include "crypto/secret_buffer.h"

namespace quillomar::protocol {

/// The password of a controller without a trusted key. Always sent encrypted.
struct AuthPasswordSubmit {
    std::uint8_t flags = 0;  ///< 0 for a password, 1 for a one-time code
    crypto::SecretBuffer password;
};

/// Returns a buffer that wipes its memory, because it contains the password.
std::expected<crypto::SecretBuffer, std::string_view> encode_auth_password_submit(const AuthPasswordSubmit&);
/// Accepts passwords of 1 to 1024 bytes.
std::expected<AuthPasswordSubmit, std::string_view> parse_auth_password_submit(ByteView payload);

/// The host's answer to a password.
struct AuthPasswordResult {
    enum class Code : std::uint8_t { Accepted = 1, Denied = 2, LockedOut = 3 };

    Code code;
    std::uint64_t retry_after_ms = 0;  ///< set only for LockedOut
    bool operator==(const AuthPasswordResult&) const = default;
};

Bytes encode_auth_password_result(const AuthPasswordResult&);
std::expected<AuthPasswordResult, std::string_view> parse_auth_password_result(ByteView payload);

}  // namespace quillomar::protocol
