#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/rate_limits.h"
#include "host/link/session_link.h"
#include "host/link/session_part.h"
#include "host/video/display_size.h"
#include "host/video/session_video.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/video_options.h"

namespace quillomar::host {

/// Sets the codec that the controller requests. If this host doesn't support it, keeps the target's codec.
void choose_codec(RebuildTarget& target, const protocol::VideoOptionsBody& options);

/// Applies the controller's video options during a session. The quality and the frame rate change
/// immediately. For another codec or size, a new pipeline is prepared while the current one continues.
class VideoOptions : public SessionPart {
 public:
    VideoOptions(SessionLink& link, SessionVideo& video);

    StreamStep take(const protocol::VideoOptionsBody& options, Instant now);
    // Handle decrypted messages from the controller.
    StreamStep on_video_options(ByteView payload, Instant received_at, Instant now);
    StreamStep on_display_hint(ByteView payload, Instant now);

    /// Call this when the controller has changed the display mode. Shows all pixels of the display, and
    /// returns the size that the video will have.
    codec::Size show_whole_display(Instant now);
    /// Returns how often the display's area has been sent to the controller.
    unsigned area_reports() const { return area_reports_; }

    /// Carries out delayed changes, and starts to use a pipeline that is ready.
    StreamStep housekeeping(Instant now) override;
    Instant next_due() const override {
        return std::min({first_hint_until_.value_or(Instant::max()), next_display_check_, changes_.next_due(),
                         video_.keyframe_requests.next_due()});
    }

    /// The controller's first hint doesn't change the size of the video.
    void restart(Instant now) override {
        first_hint_until_ = now + kFirstHintWait;
        last_hint_.clear();
        areas_to_send_ = kAreaCopies;
        // An earlier message with the area would look like the answer to the first hint.
        next_display_check_ = now + kDisplayCheckInterval;
    }

 private:
    static constexpr Duration kFirstHintWait = 500ms;
    static constexpr Duration kDisplayCheckInterval = 1s;
    /// Controllers don't acknowledge the display's area. It is sent with each of the next checks, until a
    /// controller that has received nothing since the first one would connect again.
    static constexpr int kAreaCopies = 11;

    struct Change {
        RebuildTarget target;
        RebuildReason reason;
    };

    StreamStep apply_quality();
    void log_applied(const protocol::VideoOptionsBody& options) const;
    bool change_picture(const RebuildTarget& target, RebuildReason reason, Instant now);
    void prepare(const Change& change);
    void resize(codec::Size size, protocol::DisplayHintReason reason, Instant now);
    void adapt_to_display(Instant now);
    void request_keyframe(Instant now);

    StreamStep on_pipeline_ready(RebuildResult result, Instant now);
    StreamStep on_preparation_failed(const RebuildResult& failed);

    bool is_running(const RebuildTarget& target) const;
    std::uint32_t long_edge() const;
    codec::Size wanted_size() const;

    SessionLink& link_;
    SessionVideo& video_;

    RebuildTarget target_;        ///< the video after all requested changes
    float applied_ratio_;         ///< the last quality that was requested from the running encoder
    codec::Size available_size_;  ///< the size that the controller can show
    std::optional<PrimaryDisplayGeometry> display_;  ///< the display when the video was last adapted to it
    Instant next_display_check_;
    int areas_to_send_ = kAreaCopies;
    unsigned area_reports_ = 0;
    std::uint16_t max_long_edge_ = 0;  ///< set by the controller; 0 if there is no limit
    base::RequestCoalescer<Change> changes_{250ms};
    std::uint32_t size_changes_ = 0;
    std::optional<Instant> first_hint_until_;
    Bytes last_hint_;
};

}  // namespace quillomar::host
