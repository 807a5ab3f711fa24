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
    std::uint64_t authorization_serial = 0;  ///< of the host's binding when the leg came
    Instant arrived = {};
    bool in_rendezvous_stage = false;  ///< of a host that nobody vouches for yet
    bool vouched_for = false;          ///< by the host's account: a host of it, or a controller that may come
};
struct HostLeg : AttachedLeg {};
struct ClientCandidate : AttachedLeg {
    std::optional<AuthorizedController> controller;  ///< nothing for one that didn't prove who it is
};

/// A host's leg and the controllers that came for it, in the order in which they are tried.
struct PendingPair {
    std::uint64_t connection_id = 0;
    HostLeg host;
    std::deque<ClientCandidate> candidates;
};

/// What waits for one connection id.
class PendingAttach {
 public:
    enum class Refusal { PerSource, QueueFull };
    /// Gives the candidate that had to make room, if one had.
    std::expected<std::optional<ClientCandidate>, Refusal> enqueue_client_candidate(
        ClientCandidate candidate);

    bool paired() const { return host && !candidates.empty(); }
    bool empty() const { return !host && candidates.empty(); }
    /// Whoever proved who it is comes first.
    PendingPair take_pending_pair(std::uint64_t connection_id);

    template <typename Visit>
    void for_each_leg(Visit&& visit) const {
        if (host) visit(*host);
        for (const ClientCandidate& candidate : candidates) visit(candidate);
    }
    /// One of those that for_each_leg() shows.
    AttachedLeg take_leg(const AttachedLeg& leg);
    /// Takes out what has waited for 60 seconds.
    void expire(Instant now, std::vector<AttachedLeg>& expired);

    std::optional<HostLeg> host;
    std::deque<ClientCandidate> candidates;

 private:
    bool may_queue_as_authorized(const AuthorizedController& controller) const;
    ClientCandidate evict(const std::deque<ClientCandidate>::iterator& candidate);
};

}  // namespace quillomar::pop
