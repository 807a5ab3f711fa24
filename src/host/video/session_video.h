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

// A video frame passes through these classes:
// 1. FrameBroadcast captures the display on its own thread, and keeps the latest frames.
// 2. VideoStep takes the latest frame when the network can carry it, and scales and encodes it.
// 3. VideoPipeline holds the current capture, encoder and packer, which are always replaced together.
// 4. VideoSender splits the encoded frame into encrypted packets, and keeps them in case some get lost.
// 5. VideoPacer sends the packets at an even rate, on its own thread.

/// The video of a running session. The stream loop produces it, and the controller's requests change it. Use
/// only on the session's thread.
struct SessionVideo {
    CaptureSource source;
    VideoPipeline pipeline;
    QosController qos;
    std::shared_ptr<const base::Waker> waker;  ///< wakes the session for each captured frame
    VideoRebuild rebuild{source};
    std::uint32_t default_long_edge;  ///< maximum long side if the controller doesn't set one

    bool scaled = false;  ///< the video is smaller than the display

    /// The encoder and capture before the last change of the pipeline.
    struct PreviousPipeline {
        std::unique_ptr<codec::VideoEncoder> encoder;
        std::optional<CaptureSession> capture = {};  ///< std::nullopt if the capture is still in use
    };
    std::optional<PreviousPipeline> previous = {};
    base::CooldownGate keyframe_requests{250ms};
    /// Current encoder settings; std::nullopt for a new encoder.
    std::optional<codec::EncoderSettings> applied = {};
    /// Time at which the last keyframe was queued. It answers all requests that arrived earlier.
    Instant keyframe_queued_at = {};

    /// Makes the next frame a keyframe. If the last request was too recent, delays the keyframe and returns
    /// false.
    bool request_keyframe(Instant now);
    /// Carries out a delayed keyframe request. Returns false if there is none.
    bool poll_keyframe_request(Instant now);
    /// Applies the settings to the encoder, if they differ from the current ones. Returns the encoder's error
    /// message if that fails.
    Outcome<std::string> apply(const codec::EncoderSettings& settings);

    /// Replaces the pipeline with a prepared one. Its first frame will be a keyframe.
    void commit(PreparedPipeline prepared);
    /// Releases the previous encoder and capture. Call this when the keyframe of the new pipeline has been
    /// sent.
    void release_previous();
    /// Restarts the capture after it has failed.
    Outcome<CaptureFailure> restart_capture();
};

}  // namespace quillomar::host
