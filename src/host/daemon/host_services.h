#pragma once

#include "host/daemon/end_session_requests.h"
#include "host/relays/relay_link.h"

namespace quillomar::host {

/// What the daemon does beside serving the controllers that come to its own socket: keeps the host known to
/// relays, ends the session when somebody at this computer asks for it, and says how the host is.
class HostServices {
 public:
    HostServices(EndSessionFolder requests, std::shared_ptr<HostAdmission> admission,
                 const base::SocketAddress& listening, std::unique_ptr<RelayLink> relays,
                 std::vector<base::Thread> account_threads = {})
        : end_session_(std::move(requests), std::move(admission)),
          relays_(std::move(relays)),
          listening_(listening),
          account_threads_(std::move(account_threads)) {}

    /// True when the frame was a relay's, and is dealt with.
    bool take_frame(const ReceivedFrame& received, Instant now) { return relays_->take_frame(received, now); }
    /// For after each frame, and at least every 200 ms. Never waits.
    void tick(Instant now);
    /// Ends the sessions that came by way of a relay, and waits for that until the deadline.
    void end_sessions(Instant deadline) { relays_->end_sessions(deadline); }

 private:
    HostStatus status(Instant now) const;

    EndSessionRequests end_session_;
    std::unique_ptr<RelayLink> relays_;
    const base::SocketAddress listening_;
    const std::uint64_t started_at_ms_ = base::unix_time_ms();
    HostStatusFile status_file_;
    Instant next_status_;
    std::vector<base::Thread> account_threads_;
};

}  // namespace quillomar::host
