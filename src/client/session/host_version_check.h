#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/session/host_info_probe.h"
#include "client/session/session_state.h"
#include "protocol/control/host_version.h"

/// Checks whether a host is recent enough to receive input and to show its video.
namespace quillomar::client {

struct HostFloorPolicy {
    bool enforce = false;  ///< refuse hosts below the floor; otherwise only warn
    protocol::HostVersion floor;
};

enum class HostVersionDecision : std::uint8_t { Accept = 0, Warn = 1, Refuse = 2 };

struct HostVersionCheck {
    HostVersionCheck(HostReportStatus status, std::optional<protocol::HostInfoBody> info,
                     const HostFloorPolicy& policy);

    HostReportStatus status;
    std::optional<protocol::HostInfoBody> info;  ///< only set if the status is Reported
    HostFloorPolicy policy;
    HostVersionDecision decision;

    std::optional<std::string> reported_version() const;
    /// Returns the error for the user if the host is refused.
    transport::ConnectError refusal() const;
};

/// Records the result in the connection diagnostics, where the user interface reads it.
void record_host_version_check(const std::string& host_id, const HostVersionCheck& check);

/// Continues to request the host's version on another thread, until the deadline, and records the result.
void spawn_background_host_version_check(HostInfoProbe probe, const HostFloorPolicy& policy,
                                         OutboundArbiter outbound, std::shared_ptr<SessionState> state,
                                         const std::string& host_id, Instant deadline);

}  // namespace quillomar::client
