#pragma once

#include <memory>

#include "client/video/decode_job.h"
#include "client/video/video_requests.h"

namespace quillomar::client {

/// Handles the results of the decode worker: passes decoded frames to the session, and requests keyframes,
/// other codecs or a suitable frame rate from the host. Use only on the I/O thread.
class DecodeResultHandler {
 public:
    DecodeResultHandler(VideoState& state, VideoRuntimeCounters& counters, VideoRequests& requests,
                        std::shared_ptr<DecodedFrameResults> results)
        : state_(state), counters_(counters), requests_(requests), results_(std::move(results)) {}

    /// Doesn't block.
    void handle_decode_results(Instant now);

 private:
    void handle(decode_result::Picture picture, Instant now);
    void handle(const decode_result::KeyframeNeeded& needed, Instant now);
    void handle(const decode_result::DecoderEvent& event, Instant now);
    void handle(const decode_result::CodecUnusable& unusable, Instant now);
    void handle(const decode_result::DecoderFailing& failing, Instant now);

    void count(const VideoFrame& frame, Instant now);
    void adapt_frame_rate(Instant now);
    std::uint16_t fps_milli_to_request();
    std::string recover_from(const decode_result::DecoderFailing& failing, Instant now);

    VideoState& state_;
    VideoRuntimeCounters& counters_;
    VideoRequests& requests_;
    std::shared_ptr<DecodedFrameResults> results_;

    std::uint64_t dropped_before_window_ = 0;
    double undisturbed_fps_ = 0;  ///< frame rate in the last window, or 0 if frames were dropped in it
    std::optional<Instant> rate_requested_at_;
};

}  // namespace quillomar::client
