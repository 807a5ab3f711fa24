#pragma once

#include "pop/server/control_context.h"
#include "pop/server/source_key_limiter.h"

namespace quillomar::pop {

/// Forwards the frames of controllers whose host is registered in another region to that region's relay over
/// UDP, and its answers back. If there is a tunnel between the two relays, such frames are rejected, because
/// they must use the tunnel.
class FederatedFrames {
 public:
    explicit FederatedFrames(const ControlContext& context) : context_(context) {}

    /// Processes a frame for a host that isn't registered here.
    void handle(const RelayedFrame& frame, const base::SocketAddress& source, Instant now);
    void forget_old(Instant now);

 private:
    const ControlContext& context_;
    RelayTable routes_{16384};  // contains the home relay as the address of each host
    SourceKeyLimiter limiter_{200, 200};
};

}  // namespace quillomar::pop
