#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/guarded.h"
#include "client/link/connection_path.h"
#include "client/link/repeated_wish.h"
#include "client/video/decode_job.h"
#include "protocol/control/codec_capabilities.h"
#include "protocol/control/video_options.h"

namespace quillomar::client {

/// The frame rate of a session whose view nobody sees, in thousandths.
constexpr std::uint16_t kHiddenFpsMilli = 2000;

/// A codec's place in a set of codecs.
constexpr std::uint8_t codec_bit(VideoCodec codec) {
    return static_cast<std::uint8_t>(1 << static_cast<std::uint8_t>(codec));
}

/// What a new session asks of its host.
protocol::VideoOptionsBody default_video_options();

/// What the threads of one session share about its video.
struct VideoState {
    explicit VideoState(ConnectionPath path) : over_tcp_relay(path == ConnectionPath::RelayTcp) {}

    const bool over_tcp_relay;  ///< a reliable stream: nothing on it is ever repaired
    base::Guarded<protocol::VideoOptionsBody> options{default_video_options()};
    base::Guarded<RepeatedWish> sent_options;
    base::Guarded<std::optional<protocol::CodecCapabilities>> host_codecs;
    base::Guarded<std::optional<VideoFrame>> newest_frame;

    std::atomic<std::uint8_t> failing_codecs = 0;  ///< set of those whose decoder keeps failing here
    std::atomic<bool> visible = true;
    std::atomic<std::uint16_t> visible_fps_milli = 0;  ///< what the decoder keeps up with; 0: unknown
};

}  // namespace quillomar::client
