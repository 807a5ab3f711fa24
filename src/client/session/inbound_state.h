#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "base/clock.h"
#include "client/video/video_statistics.h"
#include "protocol/control/control_close.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/display_resolution.h"
#include "protocol/control/host_info.h"

namespace quillomar::client {

/// Reasons for the end of a session.
namespace link_loss {

struct DownlinkSilent {
    Duration silence;
    DEBUG_PAYLOAD(DownlinkSilent, silence)
};
struct RemoteClosed {
    std::uint16_t code;
    DEBUG_PAYLOAD(RemoteClosed, code)
};
struct Other {
    std::string text;
    DEBUG_PAYLOAD(Other, text)
};
struct InputUnacknowledged {
    DEBUG_NAME(InputUnacknowledged)
};
struct RefusedByClient {
    DEBUG_NAME(RefusedByClient)
};
struct HostScreenUnavailable {
    protocol::CaptureUnavailableKind kind;
    DEBUG_PAYLOAD(HostScreenUnavailable, kind)
};

}  // namespace link_loss

using LinkLossReason = std::variant<link_loss::DownlinkSilent, link_loss::RemoteClosed, link_loss::Other,
                                    link_loss::InputUnacknowledged, link_loss::RefusedByClient,
                                    link_loss::HostScreenUnavailable>;

/// The host's answer to a request for its version and capabilities.
struct HostInfoReply {
    std::optional<protocol::HostInfoBody> info;  ///< std::nullopt if it couldn't be decoded
};

/// Data from the host that hasn't been retrieved yet. The I/O loop writes it, and Session reads it.
struct SessionInboundState {
    VideoRuntimeStats stats;
    Instant last_downlink_at{};  ///< time of the newest authenticated frame
    std::optional<protocol::SupportedResolutionsBody> supported_resolutions;
    std::optional<Bytes> last_ping_payload;
    std::optional<Duration> first_round_trip;  ///< measured at the session's start, for the I/O loop
    std::optional<protocol::AckBody> display_ack;
    std::optional<protocol::DisplaySizeChangedBody> display_size_changed;
    std::optional<HostInfoReply> host_info;  ///< only the first one is kept
    bool session_ended = false;
    std::optional<LinkLossReason> end_reason;  ///< only the first one is kept
};

}  // namespace quillomar::client
