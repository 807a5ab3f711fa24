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
#include "app/core/session/remote_input.h"
#include "app/core/session/session_link.h"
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
class RemoteSession : public LiveSession {
    Q_OBJECT
 public:
    RemoteSession(Library& library, Stage& stage, TransmitResolutionStore& transmit_resolution,
                  const SessionTab& tab, SessionLink::Reconnect reconnect);
    ~RemoteSession() override;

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

    // For the panels

    const std::optional<bridge::VideoReceiveStats>& statistics() const { return statistics_; }
    const std::optional<FrameRates>& rates() const { return rates_; }
    const DisplayPathSnapshot& display_path() const { return display_path_; }
    const AdaptiveResolution& adaptive_resolution() const { return adaptive_resolution_; }
    /// The longer side of the pictures to ask for: little while nobody sees them.
    int max_dimension() const;

    // Its parts

    SessionLink link;
    RemoteInput input;
    ClipboardSync clipboard_sync;
    SessionSound sound;
    SessionVideoOptions video_options;
    DisplayResolutionRequestTracker display_resolution;
    SessionPath path;

    // By its view

    void set_shown(bool shown);
    void update_view_size(QSizeF size, double pixel_ratio) {
        adaptive_resolution_.update_view_size(size, pixel_ratio);
    }

    // By its tab

    void set_session(std::int64_t session);
    void end();

    /// After it is hidden it takes so long until small pictures do.
    std::chrono::milliseconds small_pictures_after = std::chrono::seconds(2);

 Q_SIGNALS:
    void changed();
    /// The texture has a new picture, the first one since the last was taken.
    void pictured();
    /// The very first picture of the tab.
    void first_pictured();

 private:
    void restart_session_timers();
    void set_background(bool background);
    void tell_refused_options(const QString& why);
    std::string in_log(std::string_view line) const;
    QFuture<void> attach_display_texture();

    QFuture<void> session_frame_poll();
    void take_news(const bridge::VideoFrameResult& news);
    void lose_link(const bridge::SessionLinkLost& why);
    void take_frame(const bridge::VideoFrame& frame);
    void choose_display_path(const bridge::VideoFrame& frame);
    QFuture<void> pump_lent_frames();
    void apply_supported_resolutions(const bridge::SupportedResolutions& report);
    QFuture<void> sample_statistics();

    Library& library_;
    const QString label_;

    // The picture
    const std::int64_t texture_;
    std::optional<bridge::VideoFrame> frame_;
    FrameSizeGuard size_guard_;
    RemoteViewMode view_mode_ = RemoteViewMode::Fit;
    DisplayPathSnapshot display_path_;
    bool lent_frame_waits_ = false;
    bool pumping_ = false;

    // What is asked for, and told
    bool polling_ = false;
    bool background_ = false;  // small pictures do, since nobody sees them
    AdaptiveResolution adaptive_resolution_;
    int last_resolutions_ = 0;
    std::optional<bridge::VideoReceiveStats> statistics_;
    std::optional<FrameRates> rates_;
    FrameStatisticsSampler sampler_;
    QTimer poll_timer_, statistics_timer_, background_timer_;
};

}  // namespace quillomar::app
