#pragma once

#include "base/thread.h"
#include "pop/tcp/attach_loop.h"
#include "pop/tcp/bridge_loop.h"
#include "pop/tcp_port.h"

namespace quillomar::pop {

struct TcpRelaySettings {
    std::string region;
    base::SocketAddress bind;
    base::SocketAddress advertised;  ///< as hosts and controllers name it
    std::size_t host_limit = 4096;
};

/// What the TCP relay uses of the rest of the server, which must outlive it.
struct TcpRelayNeighbours {
    const HostBindings& bindings;
    const ClientGrants& grants;
    Federation& federation;
    MaterialIntake& materials;
    Reporter& reporter;
    TcpCounters& counters;
};

/// Joins hosts and controllers over TCP for as long as it lives.
///
/// One thread accepts all connections and hears who they are (AttachLoop); a leg then waits for the other
/// side (PendingLegs). A host goes with the controllers that came for it to one of the threads that copy, one
/// for each processor (BridgeLoop): there it chooses among them (Pairing), and speaks to the one it chose
/// (RelaySession).
class TcpRelayServer final : public TcpRelay {
 public:
    static std::expected<std::unique_ptr<TcpRelayServer>, std::string> start(
        const TcpRelaySettings& settings, const TcpRelayNeighbours& neighbours);

    /// Where it listens.
    const base::SocketAddress& address() const { return address_; }

    std::optional<std::uint64_t> waiting_host(std::uint64_t connection_id) override;
    std::optional<WaitingHost> take_waiting_host(std::uint64_t connection_id,
                                                 std::uint64_t attach_nonce) override;
    void purge(std::uint64_t connection_id) override;

 private:
    TcpRelayServer(base::TcpListener listener, const base::SocketAddress& address,
                   const TcpRelaySettings& settings, const TcpRelayNeighbours& neighbours);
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
