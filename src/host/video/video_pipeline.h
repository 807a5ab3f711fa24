#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "codec/size_fitting.h"
#include "codec/video_encoder.h"
#include "host/video/frame_broadcast.h"
#include "host/video/qos_controller.h"
#include "protocol/control/control_close.h"
#include "protocol/video/video_chunks.h"

/// Everything that a session needs to turn a display into video: a capture, an encoder and a packer. Errors
/// are messages for the log.
namespace quillomar::host {

/// The backend and the display that a session captures.
struct CaptureSource {
    std::shared_ptr<PlatformBackend> backend;
    std::optional<DisplayId> preferred_display = {};  ///< otherwise the primary one
};

/// A running capture of a display. Ends when it is destroyed.
struct CaptureSession {
    DisplayId display;
    codec::Size size;
    std::unique_ptr<FrameBroadcast> frames;
};

struct CaptureFailure {
    std::string text;
    protocol::CaptureUnavailableKind kind;  ///< the reason that is sent to the controller
};

std::expected<CaptureSession, CaptureFailure> start_capture(const CaptureSource& source, codec::Size size);

/// Returns the reason that is sent to the controller if a capture fails.
protocol::CaptureUnavailableKind capture_unavailable_kind(const CaptureError& error);

/// The requested properties of a pipeline.
struct RebuildTarget {
    DisplayId display;
    codec::Size size;
    float quality_ratio = codec::kInitialQualityRatio;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;  ///< colours at full resolution, for VP9 only
    DEBUG_FIELDS(RebuildTarget, display, size, quality_ratio, codec, full_chroma)

    /// Ignores the quality.
    bool same_picture(const RebuildTarget& other) const {
        return display == other.display && size == other.size && codec == other.codec &&
               full_chroma == other.full_chroma;
    }
};

std::expected<std::unique_ptr<codec::VideoEncoder>, std::string> build_video_encoder(
    const RebuildTarget& target);

/// A pipeline that can replace the running one.
struct PreparedPipeline {
    RebuildTarget target;
    codec::EncoderSettings settings = {};
    std::unique_ptr<codec::VideoEncoder> encoder = nullptr;
    std::optional<CaptureSession> capture = {};  ///< std::nullopt if the running capture is reused
    SharedFrame first_frame = nullptr;           ///< already received from the new capture
};

/// A first video frame that was encoded before the session could send it.
struct EncodedAhead {
    SharedFrame frame;
    codec::EncodedFrame encoded;
};

/// The running pipeline of a session. Used only by the stream loop.
struct VideoPipeline {
    CaptureSession capture;
    std::unique_ptr<codec::VideoEncoder> encoder;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;
    codec::Size size;  ///< size of the encoded video
    protocol::Packer packer{codec};
    SharedFrame frame = nullptr;  ///< latest frame from the capture
    std::optional<EncodedAhead> ahead = {};
};

/// Replaces the running pipeline with a prepared one. The first frame will be a keyframe. Returns the
/// previous capture if it was replaced. The caller releases it when the keyframe has been sent.
std::optional<CaptureSession> commit_prepared_pipeline(VideoPipeline& live, QosController& qos,
                                                       PreparedPipeline prepared);

/// Releases a capture and an encoder on a separate thread, because ending a capture can take some time.
void release_in_background(const CaptureSource& source, std::optional<CaptureSession> capture,
                           std::unique_ptr<codec::VideoEncoder> encoder);

}  // namespace quillomar::host
