#pragma once

#include <cstdint>
#include <expected>
#include <string_view>

#include "base/bytes.h"
#include "crypto/secret_buffer.h"

namespace quillomar::protocol {

/// The password that a controller without a trusted key sends, always encrypted.
struct AuthPasswordSubmit {
    std::uint8_t flags = 0;  ///< 0 or 1, as the connect request chose
    crypto::SecretBuffer password;
};

/// The result holds the password in the clear: it is wiped like the submission itself.
std::expected<crypto::SecretBuffer, std::string_view> encode_auth_password_submit(const AuthPasswordSubmit&);
/// Takes passwords of 1 to 1024 bytes.
std::expected<AuthPasswordSubmit, std::string_view> parse_auth_password_submit(ByteView payload);

/// The host's answer to it.
struct AuthPasswordResult {
    enum class Code : std::uint8_t { Accepted = 1, Denied = 2, LockedOut = 3 };

    Code code;
    std::uint64_t retry_after_ms = 0;  ///< only when locked out
    bool operator==(const AuthPasswordResult&) const = default;
};

Bytes encode_auth_password_result(const AuthPasswordResult&);
std::expected<AuthPasswordResult, std::string_view> parse_auth_password_result(ByteView payload);

}  // namespace quillomar::protocol
