#include "client/video/video_requests.h"

#include <algorithm>

#include "client/video/codec_choice.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {

using protocol::PayloadType;
using protocol::VideoOptionsBody;
using transport::ConnectError;

std::expected<VideoOptionsBody, ConnectError> change_video_options(
    const OutboundArbiter& outbound, VideoState& state,
    const std::function<void(VideoOptionsBody&)>& change) {
    using Sent = std::expected<VideoOptionsBody, ConnectError>;
    return state.options.change([&](VideoOptionsBody& current) -> Sent {
        VideoOptionsBody next = current;
        change(next);
        if (!next.with_flags(next.flags))
            return fail(transport::connect_error::Protocol{"video keyframe option encode failed"});
        next = resolve_outgoing_video_options(next, state);
        TRY_DO(outbound.send(OutboundLane::Control, {.payload_type = PayloadType::ControlVideoOptions,
                                                     .payload = next.encode(),
                                                     .timestamp_us = base::unix_time_us()}));
        current = next;
        current.flags &= static_cast<std::uint8_t>(~VideoOptionsBody::kKeyframe);
        state.sent_options.change(
            [&](RetransmittedRequest& request) { request.sent(current.encode(), base::monotonic_now()); });
        return next;
    });
}

Outcome<ConnectError> VideoRequests::send_keyframe_request(std::string_view reason, Instant now) {
    constexpr Duration kFirstInterval = 1s;
    constexpr Duration kMaxInterval = 8s;

    const std::uint64_t decoded = counters_.counts.frames_decoded;
    const bool decoding_continues = !last_request_at_ || decoded > decoded_at_request_;
    if (decoding_continues) interval_ = kFirstInterval;
    if (last_request_at_ && now - *last_request_at_ < interval_) return {};
    if (!decoding_continues) interval_ = std::min(2 * interval_, kMaxInterval);
    last_request_at_ = now;
    decoded_at_request_ = decoded;

    TRY_DO(resend_video_options());
    transport::diagnostic_event("[09]", "video_keyframe_requested", {{"reason", std::string(reason)}});
    return {};
}

std::expected<VideoOptionsBody, ConnectError> VideoRequests::resend_video_options() {
    return change_video_options(
        outbound_, state_, [](VideoOptionsBody& options) { options.flags |= VideoOptionsBody::kKeyframe; });
}

Outcome<ConnectError> VideoRequests::limit_frame_rate(std::uint16_t max_fps_milli) {
    TRY_DO(change_video_options(outbound_, state_, [max_fps_milli](VideoOptionsBody& options) {
        options.max_fps_milli = max_fps_milli;
    }));
    return {};
}

}  // namespace quillomar::client
