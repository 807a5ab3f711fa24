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

/// What a session needs to turn a display into video: a capture, an encoder and a packer. Errors are texts
/// for the log.
namespace quillomar::host {

/// Where a session's captures come from.
struct CaptureSource {
    std::shared_ptr<PlatformBackend> backend;
    std::optional<DisplayId> preferred_display = {};  ///< otherwise the primary one
};

/// A running capture of one display. Ends when it is released.
struct CaptureSession {
    DisplayId display;
    codec::Size size;
    std::unique_ptr<FrameBroadcast> frames;
};

struct CaptureFailure {
    std::string text;
    protocol::CaptureUnavailableKind kind;  ///< what the controller is told
};

std::expected<CaptureSession, CaptureFailure> start_capture(const CaptureSource& source, codec::Size size);

/// What the controller is told when a capture fails.
protocol::CaptureUnavailableKind capture_unavailable_kind(const CaptureError& error);

/// What a pipeline is to produce.
struct RebuildTarget {
    DisplayId display;
    codec::Size size;
    float quality_ratio = codec::kInitialQualityRatio;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;  ///< colours at full resolution, for VP9 only
    DEBUG_FIELDS(RebuildTarget, display, size, quality_ratio, codec, full_chroma)

    /// Whatever the quality.
    bool same_picture(const RebuildTarget& other) const {
        return display == other.display && size == other.size && codec == other.codec &&
               full_chroma == other.full_chroma;
    }
};

std::expected<std::unique_ptr<codec::VideoEncoder>, std::string> build_video_encoder(
    const RebuildTarget& target);

/// A pipeline that is ready to take over from the running one.
struct PreparedPipeline {
    RebuildTarget target;
    codec::EncoderSettings settings = {};
    std::unique_ptr<codec::VideoEncoder> encoder = nullptr;
    std::optional<CaptureSession> capture = {};  ///< absent: the running one goes on
    SharedFrame first_frame = nullptr;           ///< taken from the new capture already
};

/// A first picture that was encoded before the session could send it.
struct EncodedAhead {
    SharedFrame frame;
    codec::EncodedFrame encoded;
};

/// The running pipeline of a session, which belongs to its stream loop.
struct VideoPipeline {
    CaptureSession capture;
    std::unique_ptr<codec::VideoEncoder> encoder;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;
    codec::Size size;  ///< of the encoded picture
    protocol::Packer packer{codec};
    SharedFrame frame = nullptr;  ///< taken from the capture, not encoded yet
    std::optional<EncodedAhead> ahead = {};
};

/// Swaps a prepared pipeline in; its first frame will be a keyframe. Returns the capture that it replaces,
/// for the caller to release once that keyframe is on its way.
std::optional<CaptureSession> commit_prepared_pipeline(VideoPipeline& live, QosController& qos,
                                                       PreparedPipeline prepared);

/// Releases what a session has no more use for, on a thread of its own: a capture may take some time to end,
/// which the stream doesn't wait for.
void retire(const CaptureSource& source, std::optional<CaptureSession> capture,
            std::unique_ptr<codec::VideoEncoder> encoder);

}  // namespace quillomar::host
