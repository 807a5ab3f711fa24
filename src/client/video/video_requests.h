#pragma once

#include <expected>
#include <functional>
#include <optional>
#include <string_view>

#include "client/link/outbound_arbiter.h"
#include "client/video/video_state.h"
#include "client/video/video_statistics.h"

namespace quillomar::client {

/// Changes what the session asks of its host's video and sends it, with a codec that suits both sides. Gives
/// it back as it was sent. A wish for a keyframe holds once only. Whichever threads call this, the host hears
/// last what then stays in force.
std::expected<protocol::VideoOptionsBody, transport::ConnectError> change_video_options(
    const OutboundArbiter& outbound, VideoState& state,
    const std::function<void(protocol::VideoOptionsBody&)>& change);

/// What the I/O loop asks of the host about its video.
class VideoRequests {
 public:
    VideoRequests(VideoState& state, OutboundArbiter outbound, const VideoRuntimeCounters& counters)
        : state_(state), outbound_(std::move(outbound)), counters_(counters) {}

    /// Set while only a keyframe can be decoded.
    bool awaiting_keyframe = false;

    /// Asks for a keyframe, at most once a second; ever more rarely, up to every 8 seconds, while no frame is
    /// decoded. Does nothing in between.
    Outcome<transport::ConnectError> send_keyframe_request(std::string_view reason, Instant now);

    /// Sends the current options, with a codec chosen anew, and asks for a keyframe with them. Doesn't count
    /// as a keyframe request.
    std::expected<protocol::VideoOptionsBody, transport::ConnectError> resend_video_options();

    /// Has the host send at most this many thousandths of a frame a second.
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
