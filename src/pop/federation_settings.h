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
    base::SocketAddress address;  ///< address of its UDP socket
    bool operator==(const FederationPeer&) const = default;
};
/// Parses REGION=ADDR from the command line.
std::expected<FederationPeer, std::string> parse_federation_peer_arg(std::string_view text);

/// Returns the 32 bytes that an environment variable contains in hexadecimal form, or std::nullopt if it
/// isn't set.
std::expected<std::optional<crypto::Secret32>, std::string> secret_setting(const char* variable);

/// Returns the secret that all federated relays share. It protects the cookies for controllers of other
/// regions.
std::expected<std::optional<crypto::Secret32>, std::string> read_federation_secret(bool required);

/// Returns true if relays of different regions are connected through tunnels.
bool fed_tunnel_enabled();

}  // namespace quillomar::pop
