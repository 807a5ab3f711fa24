#pragma once

#include <map>
#include <mutex>

#include "pop/federation/fed_proof.h"
#include "pop/federation/tunnel_connections.h"

namespace quillomar::pop {

/// A home relay has agreed to an attempt: the stream to it waits for the controller's TCP leg.
struct AwaitedController {
    FedProofTerms terms;
    TunnelConnections::Handle tunnel;
    StreamRef stream;
    Instant created;
};

/// The controllers that are awaited. The tunnels' threads write it, those of the TCP relay take from it.
class EntryAttempts {
 public:
    void add(AwaitedController awaited);
    /// Takes out the attempt that the first frame of a TCP leg proves to belong to; a wrong proof changes
    /// nothing.
    std::optional<AwaitedController> redeem(const protocol::ZqRv1FedAttach& attach, Instant now);
    /// The stream is gone, if it was still waiting.
    void remove(const FedProofTerms& terms, const TunnelConnections::Handle& tunnel, StreamRef stream);

 private:
    using Key = std::pair<std::uint64_t, protocol::Nonce32>;
    using Awaited = std::map<Key, AwaitedController>;

    std::mutex awaited_lock_;
    Awaited awaited_;
};

}  // namespace quillomar::pop
