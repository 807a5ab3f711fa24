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

/// Why a session has ended.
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

/// The host's answer to the question what it is.
struct HostInfoReply {
    std::optional<protocol::HostInfoBody> info;  ///< nothing when it could not be read
};

/// What the host said and nobody has fetched yet. The I/O loop writes it, the session's handle reads it.
struct SessionInboundState {
    VideoRuntimeStats stats;
    Instant last_downlink_at{};  ///< when the newest authenticated frame came
    std::optional<protocol::SupportedResolutionsBody> supported_resolutions;
    std::optional<Bytes> last_ping_payload;
    std::optional<Duration> first_round_trip;  ///< from the session's start, for the I/O loop
    std::optional<protocol::AckBody> display_ack;
    std::optional<protocol::DisplaySizeChangedBody> display_size_changed;
    std::optional<HostInfoReply> host_info;  ///< the first one
    bool session_ended = false;
    std::optional<LinkLossReason> end_reason;  ///< the first one
};

}  // namespace quillomar::client
