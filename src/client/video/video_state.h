#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/guarded.h"
#include "client/link/connection_path.h"
#include "client/link/retransmitted_request.h"
#include "client/video/decode_job.h"
#include "protocol/control/codec_capabilities.h"
#include "protocol/control/video_options.h"

namespace quillomar::client {

/// Frame rate of a session whose video isn't visible, in thousandths of a frame per second.
constexpr std::uint16_t kHiddenFpsMilli = 2000;

/// Returns the bit that represents the codec in a set of codecs.
constexpr std::uint8_t codec_bit(VideoCodec codec) {
    return static_cast<std::uint8_t>(1 << static_cast<std::uint8_t>(codec));
}

/// Returns the video options of a new session.
protocol::VideoOptionsBody default_video_options();

/// The video state that the threads of a session share.
struct VideoState {
    explicit VideoState(ConnectionPath path) : over_tcp_relay(path == ConnectionPath::RelayTcp) {}

    const bool over_tcp_relay;  ///< a reliable stream, on which nothing needs to be repaired
    base::Guarded<protocol::VideoOptionsBody> options{default_video_options()};
    base::Guarded<RetransmittedRequest> sent_options;
    base::Guarded<std::optional<protocol::CodecCapabilities>> host_codecs;
    base::Guarded<std::optional<VideoFrame>> newest_frame;

    /// set of codecs whose decoders keep failing in this session
    std::atomic<std::uint8_t> failing_codecs = 0;
    std::atomic<bool> visible = true;
    std::atomic<std::uint16_t> visible_fps_milli = 0;  ///< what the decoder can handle; 0: unknown
};

}  // namespace quillomar::client
