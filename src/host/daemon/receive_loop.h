#pragma once

#include <memory>

#include "base/peer_log.h"
#include "base/poll.h"
#include "host/daemon/controller_router.h"
#include "host/daemon/controller_workers.h"
#include "host/daemon/host_services.h"

namespace quillomar::host {

/// Receives at the daemon's socket for all its sessions, and starts and ends them.
class ReceiveLoop {
 public:
    /// Every session is started with `session`. Without services a controller must know the host's address.
    ReceiveLoop(HostSocket listener, ControllerRouter router, SessionStartContext session,
                std::unique_ptr<HostServices> services = nullptr);

    /// Waits for a frame, for 200 ms at most, and deals with it and with all else that has happened.
    void serve_next();

    /// See HostAdmission::idle().
    bool idle() const { return session_.admission->idle(base::monotonic_now()); }

    /// Ends all sessions, and waits for 2 seconds at most.
    void end_sessions();

 private:
    /// Gives the ClientHellos that came for a session as it ended: their controllers begin anew.
    std::vector<ReceivedFrame> follow_sessions(Instant now);
    void dispatch(ReceivedFrame received, Instant now);
    void act(const intake::Route& route, ReceivedFrame& received, Instant now);
    void act(const intake::Drop& drop, ReceivedFrame& received, Instant now);
    void act(const intake::Retry& retry, ReceivedFrame& received, Instant now);
    void act(const intake::Refuse& refuse, ReceivedFrame& received, Instant now);
    void act(const intake::Spawn& spawn, ReceivedFrame& received, Instant now);

    HostSocket listener_;
    ControllerRouter router_;
    SessionStartContext session_;
    std::unique_ptr<HostServices> services_;
    ControllerWorkers workers_;
    base::PeerLog stranger_log_{"daemon"};
    std::shared_ptr<const base::Waker> events_waker_ = std::make_shared<base::Waker>();
};

}  // namespace quillomar::host
