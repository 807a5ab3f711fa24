#pragma once

#include <optional>
#include <string>

#include "base/bytes.h"

/// How a controller shows a relay that it receives at its address, before it asks for anything: it sends an
/// empty ClientHello, the relay answers with a token, and the controller sends that back. The payloads of
/// StunMsg frames, each a line of text.
namespace quillomar::protocol {

/// So many hexadecimal digits.
constexpr std::size_t kAddressTokenLen = 32;

std::string build_address_challenge(std::string_view token);
std::string build_address_echo(std::string_view token);
/// The token; nothing when the payload is something else. The view points into it.
std::optional<std::string_view> parse_address_challenge(ByteView payload);
std::optional<std::string_view> parse_address_echo(ByteView payload);

}  // namespace quillomar::protocol
