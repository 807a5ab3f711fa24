#pragma once

#include <QObject>
#include <QTimer>
#include <functional>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/common/stage.h"
#include "app/core/session/adaptive_resolution.h"
#include "app/core/session/clipboard_sync.h"
#include "app/core/session/display_resolution_request.h"
#include "app/core/session/frame_placement.h"
#include "app/core/session/frame_size_guard.h"
#include "app/core/session/frame_statistics.h"
#include "app/core/session/link_state.h"
#include "app/core/session/remote_input.h"
#include "app/core/session/session_path.h"
#include "app/core/session/session_registry.h"
#include "app/core/session/session_sound.h"
#include "app/core/session/session_video_options.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// The way of the newest picture to the screen. The library puts it into the session's texture, or the app
/// copies what the library lends.
enum class DisplayPathKind { None, Texture, SharedBuffer };
DEBUG_ENUM(DisplayPathKind, None, Texture, SharedBuffer)
struct DisplayPathSnapshot {
    DisplayPathKind kind = DisplayPathKind::None;
    QString error = {};  ///< why a way can't be used
    std::int64_t texture_present_us = 0;
    std::optional<std::int64_t> last_copy_us = {};
};

/// A remote desktop in its tab, from the tab's first moment to its last. When the link is lost it goes on
/// with another session of the library, and with its last picture until then.
class RemoteSession : public QObject {
    Q_OBJECT
 public:
    /// Ends the tab's session and gives it a new one; false when that was done too often.
    using Reconnect = std::function<QFuture<bool>()>;
    RemoteSession(Library& library, Stage& stage, TransmitResolutionStore& transmit_resolution,
                  const SessionTab& tab, Reconnect reconnect);
    ~RemoteSession() override;

    /// The library's number for calls. Another one once the link was lost: see renewed().
    std::int64_t session() const { return session_; }
    const QString& label() const { return label_; }

    // The picture: shell::take_newest(texture()) has it

    std::int64_t texture() const { return texture_; }
    /// What is known about the newest picture; nothing before the first one.
    const std::optional<bridge::VideoFrame>& frame() const { return frame_; }
    QSize frame_size() const { return frame_ ? QSize(frame_->width, frame_->height) : QSize(); }
    /// Pictures of another size aren't to be shown: points are mapped by the size that is known, and a remote
    /// display that changes its size sends a few of the old one.
    bool is_wanted(QSize picture) const;
    /// The part of the remote desktop that the picture shows, in remote pixels.
    QRect remote_rect() const;
    RemoteViewMode view_mode() const { return view_mode_; }
    void set_view_mode(RemoteViewMode mode);

    // The link

    SessionLinkState link_state() const { return link_state_; }
    Words session_status_text() const;
    void set_session_fault(SessionFault fault, const QString& detail);

    // For the panels

    const std::optional<bridge::VideoReceiveStats>& statistics() const { return statistics_; }
    const std::optional<FrameRates>& rates() const { return rates_; }
    const DisplayPathSnapshot& display_path() const { return display_path_; }
    const std::optional<bridge::SupportedResolutions>& supported_resolutions() const { return resolutions_; }
    const AdaptiveResolution& adaptive_resolution() const { return adaptive_resolution_; }
    /// The longer side of the pictures to ask for: little while nobody sees them.
    int max_dimension() const;

    // Its parts

    RemoteInput input;
    ClipboardSync clipboard_sync;
    SessionSound sound;
    SessionVideoOptions video_options;
    DisplayResolutionRequestTracker display_resolution;
    SessionPath path;

    // By its view

    /// Only what is shown is asked for pictures all the time.
    void set_shown(bool shown);
    bool is_shown() const { return shown_; }
    /// The window is minimised: it counts as shown, but nobody looks. Whoever comes back to the window, from
    /// wherever, isn't away.
    void set_away(bool away);
    bool is_away() const { return away_since_.has_value(); }
    void update_view_size(QSizeF size, double pixel_ratio) {
        adaptive_resolution_.update_view_size(size, pixel_ratio);
    }

    // By its tab

    void set_session(std::int64_t session);
    /// The tab is closing: nothing is asked any more.
    void end();
    bool is_ending() const { return ending_; }

    /// Tests are less patient.
    struct Patience {
        std::chrono::milliseconds small_pictures = std::chrono::seconds(2);  ///< once it is hidden
        std::chrono::milliseconds long_absence = std::chrono::seconds(5);    ///< the picture may be frozen
        std::chrono::milliseconds resume_check = std::chrono::seconds(4);  ///< for a sign of life after that
    } patience;

 Q_SIGNALS:
    void changed();
    /// The texture has a new picture, the first one since the last was taken.
    void pictured();
    /// The very first picture of the tab.
    void first_pictured();

    // For the parts of a session

    void renewed();                                 ///< what the old session knew the new one has to be told
    void max_dimension_changed();                   ///< the video options have to be applied
    void came_back();                               ///< the person looks again, after a while perhaps
    void clipboard_text_came(const QString& text);  ///< while it is shown
    void supported_resolutions_came();

 private:
    void restart_session_timers();
    void set_background(bool background);
    std::string in_log(std::string_view line) const;
    QFuture<void> attach_display_texture();

    QFuture<void> session_frame_poll();
    void take_news(const bridge::VideoFrameResult& news);
    void take_frame(const bridge::VideoFrame& frame);
    void choose_display_path(const bridge::VideoFrame& frame);
    QFuture<void> pump_lent_frames();
    void apply_supported_resolutions(const bridge::SupportedResolutions& report);
    QFuture<void> sample_statistics();

    void handle_link_lost(const bridge::SessionLinkLost& lost);
    QFuture<void> start_automatic_reconnect();
    QFuture<void> check_whether_frozen();
    void log_video_stall(Duration poll_took, bool frame_came);
    void set_link_state(SessionLinkState state);

    Library& library_;
    Stage& stage_;
    const Reconnect reconnect_;
    const QString label_;
    std::int64_t session_;

    // The picture
    const std::int64_t texture_;
    std::optional<bridge::VideoFrame> frame_;
    std::int64_t frame_count_ = 0;  // of all sessions
    FrameSizeGuard size_guard_;
    RemoteViewMode view_mode_ = RemoteViewMode::Fit;
    DisplayPathSnapshot display_path_;
    bool lent_frame_waits_ = false;
    bool pumping_ = false;

    // The link
    SessionLinkState link_state_ = SessionLinkState::Connecting;
    struct Fault {
        SessionFault kind;
        QString detail;
        bool operator==(const Fault&) const = default;
    };
    std::optional<Fault> fault_;
    bool link_lost_ = false;
    std::optional<HostScreenFailure> failure_;  // that ended the session
    bool reconnecting_ = false;
    bool reconnect_budget_spent_ = false;
    std::int64_t frames_at_resume_ = 0;
    std::optional<Instant> last_frame_time_;
    bool stall_logged_ = false;

    // What is asked for, and told
    bool shown_ = false;
    std::optional<Instant> away_since_;
    bool ending_ = false;
    bool polling_ = false;
    bool background_ = false;  // small pictures do, since nobody sees them
    AdaptiveResolution adaptive_resolution_;
    std::optional<bridge::SupportedResolutions> resolutions_;
    int last_resolutions_ = 0;
    std::optional<bridge::VideoReceiveStats> statistics_;
    std::optional<FrameRates> rates_;
    FrameStatisticsSampler sampler_;
    QTimer poll_timer_, statistics_timer_, background_timer_, resume_check_timer_;
};

}  // namespace quillomar::app
