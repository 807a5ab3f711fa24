#pragma once

#include "pop/serve/control_context.h"
#include "pop/serve/source_key_limiter.h"

namespace quillomar::pop {

/// Carries the frames of controllers whose host is registered in another region to that region's relay over
/// UDP, and its answers back. Where the two relays have a tunnel, such frames are refused: they belong there.
class FederatedFrames {
 public:
    explicit FederatedFrames(const ControlContext& context) : context_(context) {}

    /// For a frame whose host isn't registered here.
    void handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now);
    void forget_old(Instant now);

 private:
    struct Route {
        base::SocketAddress client;
        Instant begun;          ///< when this controller's address got it
        Instant used;           ///< by either side
        Instant heard;          ///< from the controller
        bool accepted = false;  ///< the host has authenticated itself to it
    };
    using Key = std::pair<base::SocketAddress, std::uint64_t>;

    void forward(const RelayedFrame& frame, const base::SocketAddress& source,
                 const protocol::PeerRecord& record, Instant now);
    bool may_send(const RelayedFrame& frame, const base::SocketAddress& source, const Route* route,
                  Instant now) const;

    const ControlContext& context_;
    std::unordered_map<Key, Route, KeyedHash> routes_;  // by the other relay and the connection id
    SourceKeyLimiter limiter_{200, 200};
};

}  // namespace quillomar::pop
