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
    std::optional<protocol::CaptureUnavailableKind> unavailable = {};  ///< what the controller is told
};

/// Starts a session's video on a thread of its own, while the controller still says what display it has: by
/// the time that is settled, the first picture is encoded.
class VideoStart {
 public:
    /// `settings`: for the first picture.
    VideoStart(std::shared_ptr<SpareEncoder> encoders, CaptureSource source, const RebuildTarget& target,
               const codec::EncoderSettings& settings);

    const RebuildTarget& target() const { return target_; }
    /// What has been started, with its first picture. Doesn't wait long for a display that shows nothing yet.
    std::expected<VideoPipeline, VideoStartFailure> finish();

 private:
    std::expected<VideoPipeline, VideoStartFailure> run(SpareEncoder& encoders, const CaptureSource& source,
                                                        const codec::EncoderSettings& settings,
                                                        const std::stop_token& stop) const;

    const RebuildTarget target_;
    std::optional<std::expected<VideoPipeline, VideoStartFailure>> result_;
    base::Thread thread_;  // last: it ends before the rest goes
};

}  // namespace quillomar::host
