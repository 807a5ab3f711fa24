#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace quillomar::testing {

/// A new secret of 20 bytes, in Base32 as authenticator apps take it.
std::string new_totp_secret();
/// The six digits that such an app shows at this time (RFC 6238).
std::string totp_code(std::string_view secret, std::uint64_t unix_seconds);
/// Those that it shows now.
std::string totp_code(std::string_view secret);
/// Also true for the code before and the next, since clocks differ.
bool totp_matches(std::string_view secret, std::string_view code);

}  // namespace quillomar::testing
