#pragma once

#include "base/thread.h"
#include "pop/tcp/attach_loop.h"
#include "pop/tcp/bridge_loop.h"
#include "pop/tcp_port.h"

namespace quillomar::pop {

struct TcpRelaySettings {
    std::string region;
    base::SocketAddress bind;
    base::SocketAddress advertised;  ///< address that hosts and controllers use
    std::size_t host_limit = 4096;
};

/// The components of the server that the TCP relay uses. They must outlive it.
struct TcpRelayDependencies {
    const HostBindings& bindings;
    const ClientGrants& grants;
    Federation& federation;
    MaterialIntake& materials;
    Reporter& reporter;
    TcpCounters& counters;
};

/// Joins hosts and controllers over TCP during its lifetime.
///
/// One thread accepts and identifies all connections (AttachLoop). A connection then waits for the other side
/// (PendingLegs). A host and its controllers are assigned to one of the threads that copy data, one per
/// processor (BridgeLoop). There, the host selects a controller (Pairing) and communicates with it
/// (RelaySession).
class TcpRelayServer final : public TcpRelay {
 public:
    static std::expected<std::unique_ptr<TcpRelayServer>, std::string> start(
        const TcpRelaySettings& settings, const TcpRelayDependencies& dependencies);

    /// Returns the address on which it listens.
    const base::SocketAddress& address() const { return address_; }

    std::optional<std::uint64_t> waiting_host(std::uint64_t connection_id) override;
    std::optional<WaitingHost> take_waiting_host(std::uint64_t connection_id,
                                                 std::uint64_t attach_nonce) override;
    void purge(std::uint64_t connection_id) override;

 private:
    TcpRelayServer(base::TcpListener listener, const base::SocketAddress& address,
                   const TcpRelaySettings& settings, const TcpRelayDependencies& dependencies);
    Outcome<base::IoError> start_threads();
    void join(PendingPair pair);

    const base::SocketAddress address_;
    PendingLegs pending_;
    BridgeRegistry bridges_;
    std::vector<std::unique_ptr<BridgeLoop>> bridge_loops_;
    AttachLoop attach_loop_;
    std::vector<base::Thread> threads_;
};

}  // namespace quillomar::pop
