#pragma once

#include <memory>

#include "client/video/decode_job.h"
#include "client/video/video_requests.h"

namespace quillomar::client {

/// Takes what the decode worker has done: pictures to the session's newest-frame slot, its complaints to the
/// host, which also learns how many frames a second the decoder keeps up with. The I/O thread owns it.
class DecodedFrameDrain {
 public:
    DecodedFrameDrain(VideoState& state, VideoRuntimeCounters& counters, VideoRequests& requests,
                      std::shared_ptr<DecodedFrameResults> results)
        : state_(state), counters_(counters), requests_(requests), results_(std::move(results)) {}

    /// Never waits.
    void drain_decoded_results(Instant now);

 private:
    void take(decode_result::Picture picture, Instant now);
    void take(const decode_result::KeyframeNeeded& needed, Instant now);
    void take(const decode_result::DecoderEvent& event, Instant now);
    void take(const decode_result::CodecUnusable& unusable, Instant now);
    void take(const decode_result::DecoderFailing& failing, Instant now);

    void count(const VideoFrame& frame, Instant now);
    void adapt_frame_rate(Instant now);
    std::uint16_t fps_milli_to_ask_for();
    std::string react_to(const decode_result::DecoderFailing& failing, Instant now);

    VideoState& state_;
    VideoRuntimeCounters& counters_;
    VideoRequests& requests_;
    std::shared_ptr<DecodedFrameResults> results_;

    std::uint64_t dropped_before_window_ = 0;
    double undisturbed_fps_ = 0;  ///< of the last window, if the decoder took every frame in it
    std::optional<Instant> rate_asked_at_;
};

}  // namespace quillomar::client
