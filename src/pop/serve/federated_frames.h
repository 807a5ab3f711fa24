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
    const ControlContext& context_;
    RelayTable routes_{16384};  // each host is where its home relay is
    SourceKeyLimiter limiter_{200, 200};
};

}  // namespace quillomar::pop
