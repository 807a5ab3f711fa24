#pragma once

#include "host/daemon/end_session_requests.h"
#include "host/relays/relay_link.h"

namespace quillomar::host {

/// The daemon's background tasks: registers the host with relays, handles `end-session` requests, and writes
/// the status file.
class HostServices {
 public:
    HostServices(EndSessionFolder requests, std::shared_ptr<HostAdmission> admission,
                 const base::SocketAddress& listening, std::unique_ptr<RelayLink> relays,
                 std::vector<base::Thread> account_threads = {})
        : end_session_(std::move(requests), std::move(admission)),
          relays_(std::move(relays)),
          listening_(listening),
          account_threads_(std::move(account_threads)) {}

    /// Handles the frame if a relay sent it. Returns false if it didn't.
    bool handle_relay_frame(const ReceivedFrame& received, Instant now) {
        return relays_->handle_relay_frame(received, now);
    }
    /// Call after each frame, and at least every 200 ms. Doesn't block.
    void tick(Instant now);
    /// Ends the sessions that use a TCP connection to a relay. Blocks until they have ended or the deadline
    /// has passed.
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
