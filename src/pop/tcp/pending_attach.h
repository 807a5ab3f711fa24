#pragma once

#include <deque>

#include "base/tcp_stream.h"
#include "pop/tcp/client_authorization.h"
#include "pop/tcp/connection_pool.h"

namespace quillomar::pop {

/// A TCP connection whose attach was accepted.
struct AttachedLeg {
    base::TcpStream stream;
    std::vector<TcpConnSlot> slots;
    base::IpAddress source;
    std::uint64_t attach_nonce = 0;
    /// serial of the host's binding when the connection was accepted
    std::uint64_t authorization_serial = 0;
    Instant arrived = {};
    bool in_rendezvous_stage = false;  ///< belongs to a host that isn't admitted yet
    /// belongs to a host of the account, or to a controller that the account admits
    bool vouched_for = false;
};
struct HostLeg : AttachedLeg {};
struct ClientCandidate : AttachedLeg {
    /// std::nullopt if the controller hasn't proved its identity
    std::optional<AuthorizedController> controller;
};

/// A host's connection and the controllers that want to reach it, in the order in which they are tried.
struct PendingPair {
    std::uint64_t connection_id = 0;
    HostLeg host;
    std::deque<ClientCandidate> candidates;
};

/// The connections that wait for one connection id.
class PendingAttach {
 public:
    enum class Refusal { PerSource, QueueFull };
    /// Returns the candidate that was removed to make room, if any.
    std::expected<std::optional<ClientCandidate>, Refusal> enqueue_client_candidate(
        ClientCandidate candidate);

    bool paired() const { return host && !candidates.empty(); }
    bool empty() const { return !host && candidates.empty(); }
    /// Returns the pair. Controllers that have proved their identity come first.
    PendingPair take_pending_pair(std::uint64_t connection_id);

    template <typename Visit>
    void for_each_leg(Visit&& visit) const {
        if (host) visit(*host);
        for (const ClientCandidate& candidate : candidates) visit(candidate);
    }
    /// `leg` must come from for_each_leg().
    AttachedLeg take_leg(const AttachedLeg& leg);
    /// Removes connections that have waited for 60 seconds.
    void expire(Instant now, std::vector<AttachedLeg>& expired);

    std::optional<HostLeg> host;
    std::deque<ClientCandidate> candidates;

 private:
    bool may_queue_as_authorized(const AuthorizedController& controller) const;
    ClientCandidate evict(const std::deque<ClientCandidate>::iterator& candidate);
};

}  // namespace quillomar::pop
