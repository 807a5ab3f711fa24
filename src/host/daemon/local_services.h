#pragma once

#include "host/daemon/daemon_services.h"
#include "host/daemon/end_session_requests.h"
#include "host/service/host_status.h"

namespace quillomar::host {

/// What the daemon does for the people and programs of its own computer: ends the session when they ask for
/// it, and says how it is.
class LocalServices : public DaemonServices {
 public:
    LocalServices(EndSessionFolder requests, std::shared_ptr<HostAdmission> admission,
                  const base::SocketAddress& listening)
        : end_session_(std::move(requests), std::move(admission)), listening_(listening) {}

    bool take_frame(const ReceivedFrame&, Instant) override { return false; }
    void tick(Instant now) override;

 private:
    HostStatus status() const;

    EndSessionRequests end_session_;
    const base::SocketAddress listening_;
    const std::uint64_t started_at_ms_ = base::unix_time_ms();
    HostStatusFile status_file_;
    Instant next_status_;
};

}  // namespace quillomar::host
