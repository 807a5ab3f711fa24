#pragma once

#include <map>
#include <mutex>

#include "pop/federation/fed_proof.h"
#include "pop/federation/tunnel_connections.h"

namespace quillomar::pop {

/// An attempt that the home relay has accepted. Its stream waits for the controller's TCP connection.
struct AwaitedController {
    FedProofTerms terms;
    TunnelConnections::Handle tunnel;
    StreamRef stream;
    Instant created;
};

/// The controllers that are expected to connect. Filled by the tunnels' threads, and read by those of the TCP
/// relay.
class EntryAttempts {
 public:
    void add(AwaitedController awaited);
    /// Removes and returns the attempt for which the first frame of a TCP connection contains a valid proof.
    /// A wrong proof changes nothing.
    std::optional<AwaitedController> redeem(const protocol::ZqRv1FedAttach& attach, Instant now);
    /// Removes the attempt because its stream was closed.
    void remove(const FedProofTerms& terms, const TunnelConnections::Handle& tunnel, StreamRef stream);

 private:
    using Key = std::pair<std::uint64_t, protocol::Nonce32>;
    using Awaited = std::map<Key, AwaitedController>;

    std::mutex awaited_lock_;
    Awaited awaited_;
};

}  // namespace quillomar::pop
