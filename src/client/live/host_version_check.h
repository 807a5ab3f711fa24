#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/live/host_info_probe.h"
#include "client/live/session_state.h"
#include "protocol/control/host_version.h"

/// Whether a host is new enough to be trusted with input and pictures.
namespace quillomar::client {

struct HostFloorPolicy {
    bool enforce = false;  ///< refuse hosts below the floor; otherwise only tell
    protocol::HostVersion floor;
};

enum class HostVersionDecision : std::uint8_t { Accept = 0, Warn = 1, Refuse = 2 };

struct HostVersionCheck {
    HostVersionCheck(HostReportStatus status, std::optional<protocol::HostInfoBody> info,
                     const HostFloorPolicy& policy);

    HostReportStatus status;
    std::optional<protocol::HostInfoBody> info;  ///< only with Reported
    HostFloorPolicy policy;
    HostVersionDecision decision;

    std::optional<std::string> reported_version() const;
    /// What the user reads of a host that is refused.
    transport::ConnectError refusal() const;
};

/// Puts the verdict into the connection diagnostics, where the user interface finds it.
void record_host_version_check(const std::string& host_id, const HostVersionCheck& check);

/// Goes on asking the host until the deadline, on a thread of its own, and records the verdict.
void spawn_background_host_version_check(HostInfoProbe probe, const HostFloorPolicy& policy,
                                         OutboundArbiter outbound, std::shared_ptr<SessionState> state,
                                         const std::string& host_id, Instant deadline);

}  // namespace quillomar::client
