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

/// The reason why a new pipeline is built.
enum class RebuildReason : std::uint8_t {
    DisplayResize,
    VideoOptions,
    CoalescedVideoRebuild,
    OsResolutionChange,
    EncoderFallback,
};
/// Returns the name for logs and errors, such as `display-resize`.
std::string_view rebuild_reason_text(RebuildReason reason);
/// Returns the reason that is sent to the controller.
protocol::DisplaySizeReason display_size_reason(RebuildReason reason);

struct RebuildResult {
    RebuildReason reason;
    std::expected<PreparedPipeline, std::string> pipeline;
    RebuildTarget target = {};  ///< as requested
};

/// Builds an encoder. If `capture_needed` is true, also starts a capture, and blocks until its first frame
/// arrives, which can take seconds.
std::expected<PreparedPipeline, std::string> prepare_pipeline(const RebuildTarget& target,
                                                              RebuildReason reason,
                                                              const CaptureSource& source,
                                                              bool capture_needed);

/// Prepares new pipelines on separate threads while the session continues. Only the latest request matters.
/// Not thread-safe; used by the stream loop.
class VideoRebuild {
 public:
    explicit VideoRebuild(CaptureSource source) : source_(std::move(source)) {}
    ~VideoRebuild() { results_->close(); }
    VideoRebuild(const VideoRebuild&) = delete;
    VideoRebuild& operator=(const VideoRebuild&) = delete;

    /// Wakes the session's thread for each result.
    void set_waker(std::shared_ptr<const base::Waker> waker) { results_->set_waker(std::move(waker)); }

    /// `running` is the session's current capture. It is reused if it has the requested display and size.
    void request(const RebuildTarget& target, RebuildReason reason, const CaptureSession& running);
    /// Returns true until poll_ready() has returned the result of the latest request.
    bool preparing() const { return in_flight_; }
    /// Returns the result of the latest request if it is available. Doesn't block.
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
