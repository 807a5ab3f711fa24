#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/rate_limits.h"
#include "host/link/session_end.h"
#include "host/link/session_link.h"
#include "host/video/display_size.h"
#include "host/video/session_video.h"
#include "protocol/control/display_negotiation.h"
#include "protocol/control/video_options.h"

namespace quillomar::host {

/// Gives the target the codec that the controller asks for. Where this host has none, the target's own stays.
void choose_codec(RebuildTarget& target, const protocol::VideoOptionsBody& options);

/// Carries out what the controller wants of its picture while the session runs. Quality and frame rate change
/// at once; another codec or size is prepared beside the running video and swapped in.
class VideoOptions {
 public:
    VideoOptions(SessionLink& link, SessionVideo& video);

    StreamStep take(const protocol::VideoOptionsBody& options, Instant now);
    // The controller's messages, decrypted.
    StreamStep on_video_options(ByteView payload, Instant now);
    StreamStep on_display_hint(ByteView payload, Instant now);

    /// For a display that the controller has given another mode: shows all its pixels, and gives the size
    /// that the picture will have.
    codec::Size show_whole_display(Instant now);

    /// Carries out what had to wait, and swaps in what is ready. Called in each cycle of the stream loop.
    StreamStep housekeeping(Instant now);
    /// When that will have something to do, unless a new pipeline is ready before.
    Instant due() const {
        return std::min({first_hint_until_.value_or(Instant::max()), next_display_look_, changes_.due(),
                         video_.keyframe_requests.due()});
    }

    /// The controller has connected anew. The hint with which it begins doesn't change the picture's size.
    void restart(Instant now) {
        first_hint_until_ = now + kFirstHintWait;
        last_hint_.clear();
    }

 private:
    static constexpr Duration kFirstHintWait = 500ms;

    struct Change {
        RebuildTarget target;
        RebuildReason reason;
    };

    StreamStep apply_quality();
    void log_applied(const protocol::VideoOptionsBody& options) const;
    bool change_picture(const RebuildTarget& target, RebuildReason reason, Instant now);
    void prepare(const Change& change);
    void resize(codec::Size size, protocol::DisplayHintReason reason, Instant now);
    void follow_display(Instant now);
    void request_keyframe(Instant now);

    StreamStep take_prepared(RebuildResult result, Instant now);
    StreamStep keep_running(const RebuildResult& failed);

    bool runs(const RebuildTarget& target) const;
    std::uint32_t long_edge() const;
    codec::Size wanted_size() const;

    SessionLink& link_;
    SessionVideo& video_;

    RebuildTarget goal_;                             ///< what the video is once everything asked for is done
    float live_ratio_;                               ///< the quality that the running encoder was last given
    codec::Size room_;                               ///< what the controller has
    std::optional<PrimaryDisplayGeometry> display_;  ///< as it was when the picture last followed it
    Instant next_display_look_;
    std::uint16_t max_long_edge_ = 0;  ///< as the controller set it; 0: it didn't
    base::RequestCoalescer<Change> changes_{250ms};
    std::uint32_t size_changes_ = 0;
    std::optional<Instant> first_hint_until_;
    Bytes last_hint_;
};

}  // namespace quillomar::host
