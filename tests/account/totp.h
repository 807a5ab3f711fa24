#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::testing {

/// Returns a random secret of 20 bytes, in Base32 for authenticator apps.
std::string new_totp_secret();
/// Returns the six digits that an authenticator app shows at this time (RFC 6238).
std::string totp_code(std::string_view secret, std::uint64_t unix_seconds);
/// Returns the six digits that an authenticator app shows now.
std::string totp_code(std::string_view secret);
/// Returns true if `code` is the current, the previous or the next code, because clocks may differ.
bool totp_matches(std::string_view secret, std::string_view code);

}  // namespace quillomar::testing
