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
/// Reads QUILLOMAR_FED_TUNNEL_* and the files that they name. Whatever is wrong is logged, and the relay goes
/// on without tunnels.
std::optional<TunnelSettings> read_tunnel_settings(std::span<const FederationPeer> peers);

/// The keys that sign home-status records, by region. A region without one isn't believed.
std::map<std::string, crypto::Ed25519PublicKey> load_pinned_home_status_keys(
    std::span<const FederationPeer> peers);

}  // namespace quillomar::pop
