#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "protocol/control/display_negotiation_error.h"

/// Messages in which client and host negotiate the size of the video: the client sends a hint about its
/// display, and the host acknowledges the accepted size and announces each later change.
namespace quillomar::protocol {

enum class DisplayHintReason : std::uint8_t {
    Initial = 1,
    WindowResize = 2,
    MonitorChange = 3,
    DpiChange = 4,
    ManualOverride = 5,
    QualityPresetChange = 6,
};

struct HintBody {
    std::uint32_t hint_id = 0;
    std::uint32_t logical_width = 0;
    std::uint32_t logical_height = 0;
    std::uint32_t physical_width = 0;  ///< logical * scale, with a tolerance of 1
    std::uint32_t physical_height = 0;
    std::uint16_t dpi_scale_x1000 = 1000;
    std::uint16_t refresh_hz = 60;
    std::uint8_t color_depth = 24;
    std::string monitor_id;  ///< up to 32 bytes
    DisplayHintReason reason = DisplayHintReason::Initial;

    static std::expected<HintBody, DisplayNegotiationError> decode(ByteView payload);
    std::expected<Bytes, DisplayNegotiationError> encode() const;
    DEBUG_FIELDS(HintBody, hint_id, logical_width, logical_height, physical_width, physical_height,
                 dpi_scale_x1000, refresh_hz, color_depth, monitor_id, reason)
};

enum class AckResult : std::uint8_t {
    AcceptedExact = 0,
    AcceptedClamped = 1,
    AcceptedCaptureScaleOnly = 2,
    RejectedLocked = 3,
    RejectedInvalid = 4,
    RejectedUnauthorized = 5,
};

struct DisplayRect {
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    DEBUG_FIELDS(DisplayRect, x, y, width, height)
};

struct AckBody {
    std::uint32_t hint_id = 0;
    std::uint32_t width = 0;  ///< logical size that the host has accepted
    std::uint32_t height = 0;
    std::uint32_t physical_width = 0;
    std::uint32_t physical_height = 0;
    std::uint16_t dpi_scale_x1000 = 0;
    std::uint16_t refresh_hz = 0;
    AckResult result_code = AckResult::AcceptedExact;
    std::uint64_t extra = 0;          ///< always 0
    std::optional<DisplayRect> rect;  ///< position of the host's display on its desktop

    static std::expected<AckBody, DisplayNegotiationError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(AckBody, hint_id, width, height, physical_width, physical_height, dpi_scale_x1000,
                 refresh_hz, result_code, extra, rect)
};

/// The consequences of an acknowledgement for the session.
struct DisplayNegotiation {
    std::string result;  ///< name of the AckResult
    DisplayRect rect;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    DEBUG_FIELDS(DisplayNegotiation, result, rect, width, height)
};

DisplayNegotiation display_negotiation_from_ack(const AckBody& ack);

enum class DisplaySizeReason : std::uint8_t {
    DisplayHint = 1,
    VideoOptions = 2,
    CoalescedResize = 3,
    HostDisplayChanged = 4,
    OsResolutionChange = 5,
};

/// Returns the name for the app, such as `display_hint`.
std::string_view display_size_reason_name(DisplaySizeReason reason);

struct DisplaySizeChangedBody {
    std::uint32_t change_id = 0;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint8_t change_flags = 0;  ///< always 0
    DisplaySizeReason reason = DisplaySizeReason::DisplayHint;
    std::uint16_t change_extra = 0;  ///< 3 if the host has started a new capture, otherwise 5
    std::uint64_t time_us = 0;       ///< host's clock, since the Unix epoch

    static std::expected<DisplaySizeChangedBody, DisplayNegotiationError> decode(ByteView payload);
    std::expected<Bytes, DisplayNegotiationError> encode() const;
    bool operator==(const DisplaySizeChangedBody&) const = default;
};

}  // namespace quillomar::protocol
