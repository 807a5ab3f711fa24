#pragma once

#include <memory>

#include "client/live/decode_job.h"
#include "client/live/video_requests.h"

namespace quillomar::client {

/// Takes what the decode worker has done: pictures to the session's newest-frame slot, its complaints to the
/// host. The I/O thread owns it.
class DecodedFrameDrain {
 public:
    DecodedFrameDrain(std::shared_ptr<SessionState> state, VideoRuntimeCounters& counters,
                      VideoRequests& requests, std::shared_ptr<DecodedFrameResults> results)
        : state_(std::move(state)), counters_(counters), requests_(requests), results_(std::move(results)) {}

    /// Never waits.
    void drain_decoded_results(Instant now);

 private:
    std::shared_ptr<SessionState> state_;
    VideoRuntimeCounters& counters_;
    VideoRequests& requests_;
    std::shared_ptr<DecodedFrameResults> results_;
};

}  // namespace quillomar::client
