#pragma once

#include <map>
#include <optional>
#include <span>

#include "pop/federation/tunnel_identity.h"
#include "pop/federation_settings.h"

namespace quillomar::pop {

struct TunnelSettings {
    base::SocketAddress listen;
    TunnelIdentity identity;
};
/// Reads QUILLOMAR_FED_TUNNEL_* and the files that they name. Logs errors. The relay continues without
/// tunnels in this case.
std::optional<TunnelSettings> read_tunnel_settings(std::span<const FederationPeer> peers);

/// Returns the keys that sign home-status records, by region. Records of regions without a key are rejected.
std::map<std::string, crypto::Ed25519PublicKey> load_pinned_home_status_keys(
    std::span<const FederationPeer> peers);

}  // namespace quillomar::pop
