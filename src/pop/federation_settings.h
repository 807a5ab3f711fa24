#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/socket_address.h"
#include "crypto/suite.h"

namespace quillomar::pop {

/// The relay of another region.
struct FederationPeer {
    std::string region;
    base::SocketAddress address;  ///< of its UDP socket
    bool operator==(const FederationPeer&) const = default;
};
/// REGION=ADDR, as the command line has it.
std::expected<FederationPeer, std::string> parse_federation_peer_arg(std::string_view text);

/// The 32 bytes that an environment variable spells in hexadecimal digits; nothing when it is unset.
std::expected<std::optional<crypto::Secret32>, std::string> secret_setting(const char* variable);

/// What all relays of the federation know: it keys the cookies for controllers of other regions.
std::expected<std::optional<crypto::Secret32>, std::string> read_federation_secret(bool required);

/// True when relays of different regions are connected through tunnels.
bool fed_tunnel_enabled();

}  // namespace quillomar::pop
