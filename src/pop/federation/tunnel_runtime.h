#pragma once

#include <list>

#include "base/guarded.h"
#include "base/thread.h"
#include "pop/federation/tunnel_connection.h"
#include "pop/federation/tunnel_settings.h"

namespace quillomar::pop {

/// Maintains the tunnels to the relays of all other regions: accepts their connections, and keeps one
/// connection open to each of them. Both kinds are equivalent. The destructor closes all tunnels.
class TunnelRuntime {
 public:
    TunnelRuntime(TunnelSettings settings, const FederationTables& tables);

 private:
    struct Inbound {
        std::size_t handshakes = 0;
        std::map<std::string, std::size_t> connections;  ///< by region
    };

    void listen(const std::stop_token& stop);
    void accept(base::TcpListener::Accepted accepted, const std::stop_token& stop);
    std::expected<TlsStream, base::IoError> shake_hands(base::TcpListener::Accepted accepted,
                                                        const std::stop_token& stop);
    void dial(const PinnedPeer& peer, const std::stop_token& stop);

    const TunnelSettings settings_;
    const FederationTables& tables_;
    base::Guarded<Inbound> inbound_;
    std::vector<base::Thread> threads_;  ///< the listener, and one thread per peer that opens connections
};

}  // namespace quillomar::pop
