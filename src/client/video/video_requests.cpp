#include "client/video/video_requests.h"

#include <algorithm>

#include "client/live/command_sender.h"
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
    return change_video_options(
        outbound_, *state_, [](VideoOptionsBody& options) { options.flags |= VideoOptionsBody::kKeyframe; });
}

Outcome<ConnectError> VideoRequests::limit_frame_rate(std::uint16_t max_fps_milli) {
    TRY_DO(change_video_options(outbound_, *state_, [max_fps_milli](VideoOptionsBody& options) {
        options.max_fps_milli = max_fps_milli;
    }));
    return {};
}

}  // namespace quillomar::client
