#pragma once

#include "base/clock.h"
#include "host/link/host_socket.h"

namespace quillomar::host {

/// What the daemon does beside serving the controllers that come to its own socket: it makes the host known
/// to relays and to the account service, answers local requests and publishes its state. Without it, a
/// controller must know the host's address.
class DaemonServices {
 public:
    virtual ~DaemonServices() = default;
    /// True when the frame was a relay's, and is dealt with.
    virtual bool take_frame(const ReceivedFrame& received, Instant now) = 0;
    /// Called after each frame, and at least every 200 ms. Never waits.
    virtual void tick(Instant now) = 0;
    /// Ends the sessions that came by another road, and waits for that until the deadline.
    virtual void end_sessions(Instant deadline) = 0;
};

}  // namespace quillomar::host
