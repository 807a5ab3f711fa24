#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/thread.h"
#include "host/video/spare_encoder.h"
#include "host/video/video_pipeline.h"

namespace quillomar::host {

struct VideoStartFailure {
    std::string text;
    /// The reason that is sent to the controller.
    std::optional<protocol::CaptureUnavailableKind> unavailable = {};
};

/// Starts a session's video on a separate thread while the controller is still sending its display and video
/// options. The first frame is then already encoded when the size has been negotiated.
class VideoStart {
 public:
    /// `settings` apply to the first frame.
    VideoStart(std::shared_ptr<SpareEncoder> encoders, CaptureSource source, const RebuildTarget& target,
               const codec::EncoderSettings& settings);

    const RebuildTarget& target() const { return target_; }
    /// Blocks until the video has started. Returns it with its first frame, unless the display doesn't show
    /// anything yet.
    std::expected<VideoPipeline, VideoStartFailure> finish();

 private:
    std::expected<VideoPipeline, VideoStartFailure> run(SpareEncoder& encoders, const CaptureSource& source,
                                                        const codec::EncoderSettings& settings,
                                                        const std::stop_token& stop) const;

    const RebuildTarget target_;
    std::optional<std::expected<VideoPipeline, VideoStartFailure>> result_;
    base::Thread thread_;  // last member: must end before the others are destroyed
};

}  // namespace quillomar::host
