#pragma once

#include <optional>
#include <string>

#include "base/bytes.h"

/// Proves to a relay that a controller receives data at its address, before the controller requests anything.
/// The controller sends an empty ClientHello, the relay answers with a token, and the controller returns it.
/// Both messages are lines of text in StunMsg frames.
namespace quillomar::protocol {

/// Number of hexadecimal digits in a token.
constexpr std::size_t kAddressTokenLen = 32;

std::string build_address_challenge(std::string_view token);
std::string build_address_echo(std::string_view token);
/// Returns the token, which points into the payload, or std::nullopt if the payload is another message.
std::optional<std::string_view> parse_address_challenge(ByteView payload);
std::optional<std::string_view> parse_address_echo(ByteView payload);

}  // namespace quillomar::protocol
