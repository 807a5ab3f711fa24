#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/rate_limits.h"
#include "host/video/qos_controller.h"
#include "host/video/video_pipeline.h"
#include "host/video/video_rebuild.h"

namespace quillomar::host {

// A picture passes
// 1. FrameBroadcast: films the display on a thread of its own and holds the newest frames,
// 2. VideoStep: takes the newest one when the road allows it, and has it scaled and encoded by
// 3. VideoPipeline: the capture, encoder and packer of the moment, which are replaced as one,
// 4. VideoSender: cuts what comes out into encrypted packets, and keeps them for repairs,
// 5. VideoPacer: puts them on the road, spread in time, on a thread of its own.

/// The video of a running session: the stream loop produces it, the controller's wishes change it. Belongs to
/// the session's thread.
struct SessionVideo {
    CaptureSource source;
    VideoPipeline pipeline;
    QosController qos;
    std::shared_ptr<const base::Waker> waker;  ///< the session's: each captured frame wakes it
    VideoRebuild rebuild{source};
    std::uint32_t default_long_edge;  ///< the longest side for as long as the controller sets none

    bool scaled = false;  ///< the picture is smaller than the display

    /// What ran before the last swap.
    struct Retired {
        std::unique_ptr<codec::VideoEncoder> encoder;
        std::optional<CaptureSession> capture = {};  ///< absent: the same one runs on
    };
    std::optional<Retired> retired = {};
    base::CooldownGate keyframe_requests{250ms};
    std::optional<codec::EncoderSettings> applied = {};  ///< to the encoder; nothing is known of a new one

    /// Makes the next frame a keyframe: now, or when the last request is long enough ago; false then.
    bool request_keyframe(Instant now);
    /// Carries out a request that had to wait; whether there was one.
    bool poll_keyframe_request(Instant now);
    /// Gives the encoder other settings, if they are. The error is its text.
    Outcome<std::string> apply(const codec::EncoderSettings& settings);

    /// Swaps a prepared pipeline in; its first frame will be a keyframe.
    void commit(PreparedPipeline prepared);
    /// Ends what ran before the last swap, once the new pipeline's keyframe is on its way.
    void end_retired();
    /// Starts the capture again after it ended by itself.
    Outcome<CaptureFailure> restart_capture();
};

}  // namespace quillomar::host
