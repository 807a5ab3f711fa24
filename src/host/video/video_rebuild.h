#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/channel.h"
#include "host/video/video_pipeline.h"
#include "protocol/control/display_negotiation.h"

namespace quillomar::host {

/// Why a pipeline is built anew.
enum class RebuildReason : std::uint8_t {
    DisplayResize,
    VideoOptions,
    CoalescedVideoRebuild,
    OsResolutionChange,
    EncoderFallback,
};
/// "display-resize" and so on, as logs and errors show it.
std::string_view rebuild_reason_text(RebuildReason reason);
/// What the controller is told of it.
protocol::DisplaySizeReason display_size_reason(RebuildReason reason);

struct RebuildResult {
    RebuildReason reason;
    std::expected<PreparedPipeline, std::string> pipeline;
    RebuildTarget target = {};  ///< as it was requested
};

/// Builds an encoder, and where a capture is needed one that has delivered its first frame. Takes its time:
/// that frame alone may take seconds.
std::expected<PreparedPipeline, std::string> prepare_pipeline(const RebuildTarget& target,
                                                              RebuildReason reason,
                                                              const CaptureSource& source,
                                                              bool capture_needed);

/// Prepares new pipelines on threads of their own while the session streams on. Only the newest request
/// counts. Belongs to the stream loop.
class VideoRebuild {
 public:
    explicit VideoRebuild(CaptureSource source) : source_(std::move(source)) {}
    ~VideoRebuild() { results_->close(); }
    VideoRebuild(const VideoRebuild&) = delete;
    VideoRebuild& operator=(const VideoRebuild&) = delete;

    /// Each result wakes the session's thread.
    void wakes(std::shared_ptr<const base::Waker> waker) { results_->wakes(std::move(waker)); }

    /// `running`: the capture that the session has now. It goes on where it films what is wanted.
    void request(const RebuildTarget& target, RebuildReason reason, const CaptureSession& running);
    /// The newest request's result, once there is one. Never waits.
    std::optional<RebuildResult> poll_ready(const CaptureSession& running);

 private:
    struct Message {
        std::uint32_t generation;
        RebuildResult result;
    };
    using Results = base::Channel<Message>;

    void spawn(const RebuildTarget& target, RebuildReason reason, const CaptureSession& running);

    CaptureSource source_;
    std::shared_ptr<Results> results_ = std::make_shared<Results>();
    std::optional<std::pair<RebuildTarget, RebuildReason>> pending_;
    std::uint32_t generation_ = 0;
    bool in_flight_ = false;
};

}  // namespace quillomar::host
