#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <string_view>

#include "client/link/outbound_arbiter.h"
#include "client/video/video_state.h"
#include "client/video/video_statistics.h"

namespace quillomar::client {

/// Changes the session's video options and sends them to the host, with a codec that suits both sides.
/// Returns the options as they were sent. A keyframe request is sent only once. Thread-safe: if several
/// threads call this, the host receives the final options last.
std::expected<protocol::VideoOptionsBody, transport::ConnectError> change_video_options(
    const OutboundArbiter& outbound, VideoState& state,
    const std::function<void(protocol::VideoOptionsBody&)>& change);

/// Video requests of the I/O loop to the host.
class VideoRequests {
 public:
    VideoRequests(VideoState& state, OutboundArbiter outbound, const VideoRuntimeCounters& counters)
        : state_(state), outbound_(std::move(outbound)), counters_(counters) {}

    /// True while only a keyframe can be decoded.
    bool awaiting_keyframe = false;

    /// Requests a keyframe, up to once per second. While no frames are decoded, the interval grows to up to 8
    /// seconds. Does nothing if it is called more often.
    Outcome<transport::ConnectError> send_keyframe_request(std::string_view reason, Instant now);

    /// Chooses the codec again, and sends the current options with a keyframe request. Doesn't affect the
    /// interval of send_keyframe_request().
    std::expected<protocol::VideoOptionsBody, transport::ConnectError> resend_video_options();

    /// Limits the frame rate of the host, in thousandths of a frame per second.
    Outcome<transport::ConnectError> limit_frame_rate(std::uint16_t max_fps_milli);

 private:
    VideoState& state_;
    OutboundArbiter outbound_;
    const VideoRuntimeCounters& counters_;

    std::optional<Instant> last_request_at_;
    std::uint64_t decoded_at_request_ = 0;
    Duration interval_{};
};

}  // namespace quillomar::client
