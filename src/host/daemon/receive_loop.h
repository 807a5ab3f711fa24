#pragma once

#include <memory>

#include "base/poll.h"
#include "base/rate_limited_log.h"
#include "host/daemon/controller_router.h"
#include "host/daemon/controller_workers.h"
#include "host/daemon/host_services.h"

namespace quillomar::host {

/// Receives frames from the daemon's socket for all sessions, and starts and ends the sessions.
class ReceiveLoop {
 public:
    /// Passes `session` to every new session. Without `services`, controllers can connect only if they know
    /// the host's address.
    ReceiveLoop(HostSocket listener, ControllerRouter router, SessionStartContext session,
                std::unique_ptr<HostServices> services = nullptr);

    /// Waits up to 200 ms for a frame. Then handles the frame and all other events.
    void serve_next();

    /// See HostAdmission::idle().
    bool idle() const { return session_.admission->idle(base::monotonic_now()); }

    /// Ends all sessions. Blocks for up to 2 seconds.
    void end_sessions();

 private:
    /// Removes ended sessions. Returns the ClientHellos that arrived while they were ending, because these
    /// must start new sessions.
    std::vector<ReceivedFrame> process_session_events(Instant now);
    void dispatch(ReceivedFrame received, Instant now);
    void carry_out(const intake::Route& route, ReceivedFrame& received, Instant now);
    void carry_out(const intake::Drop& drop, ReceivedFrame& received, Instant now);
    void carry_out(const intake::Retry& retry, ReceivedFrame& received, Instant now);
    void carry_out(const intake::Refuse& refuse, ReceivedFrame& received, Instant now);
    void carry_out(const intake::Spawn& spawn, ReceivedFrame& received, Instant now);

    HostSocket listener_;
    ControllerRouter router_;
    SessionStartContext session_;
    std::unique_ptr<HostServices> services_;
    ControllerWorkers workers_;
    base::RateLimitedLog unauthenticated_log_{"daemon"};
    std::shared_ptr<const base::Waker> events_waker_ = std::make_shared<base::Waker>();
};

}  // namespace quillomar::host
