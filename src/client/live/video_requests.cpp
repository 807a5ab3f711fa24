#include "client/live/video_requests.h"

#include <algorithm>

#include "client/live/codec_choice.h"
#include "transport/connection_diagnostics.h"

namespace quillomar::client {

using protocol::VideoOptionsBody;
using transport::ConnectError;

Outcome<ConnectError> VideoRequests::send_keyframe_request(std::string_view reason, Instant now) {
    constexpr Duration kFirstInterval = 1s;
    constexpr Duration kLongestInterval = 8s;

    const std::uint64_t decoded = counters_.counts.frames_decoded;
    const bool decoding_goes_on = !last_request_at_ || decoded > decoded_at_request_;
    if (decoding_goes_on) interval_ = kFirstInterval;
    if (last_request_at_ && now - *last_request_at_ < interval_) return {};
    if (!decoding_goes_on) interval_ = std::min(2 * interval_, kLongestInterval);
    last_request_at_ = now;
    decoded_at_request_ = decoded;

    TRY_DO(resend_video_options());
    transport::diagnostic_event("[09]", "video_keyframe_requested", {{"reason", std::string(reason)}});
    return {};
}

std::expected<VideoOptionsBody, ConnectError> VideoRequests::resend_video_options() {
    const VideoOptionsBody current = state_->video_options.get();
    auto options = current.with_flags(current.flags | VideoOptionsBody::kKeyframe);
    if (!options) {
        return fail(transport::connect_error::Protocol{"video keyframe option encode failed"});
    }
    return send_video_options(*options);
}

std::expected<VideoOptionsBody, ConnectError> VideoRequests::send_video_options(
    const VideoOptionsBody& options) {
    const VideoOptionsBody resolved = resolve_outgoing_video_options(options, *state_);
    state_->video_options.change([&](VideoOptionsBody& current) { current.codec = resolved.codec; });
    TRY_DO(outbound_.send(OutboundLane::Control, {.payload_type = protocol::PayloadType::ControlVideoOptions,
                                                  .payload = resolved.encode(),
                                                  .timestamp_us = base::unix_time_us()}));
    return resolved;
}

}  // namespace quillomar::client
