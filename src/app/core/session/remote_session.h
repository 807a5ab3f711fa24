#pragma once

#include <QObject>
#include <QTimer>
#include <functional>
#include <optional>

#include "app/core/common/library.h"
#include "app/core/common/navigator.h"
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

/// The way in which video frames reach the screen. Either the client library writes them to the session's
/// texture, or the app copies frames that the library lends.
enum class DisplayPathKind { None, Texture, SharedBuffer };
struct DisplayPathSnapshot {
    DisplayPathKind kind = DisplayPathKind::None;
    QString error = {};  ///< why a faster path can't be used
    std::int64_t texture_present_us = 0;
    std::optional<std::int64_t> last_copy_us = {};
};

/// The remote desktop in a tab. Lives as long as the tab. If the connection is lost, it continues with a new
/// session of the client library, and shows the last video frame until then.
class RemoteSession : public LiveSession {
    Q_OBJECT
 public:
    RemoteSession(Library& library, Navigator& navigator, TransmitResolutionStore& transmit_resolution,
                  const SessionTab& tab, SessionLink::Reconnect reconnect);
    ~RemoteSession() override;

    const QString& label() const { return label_; }

    // Video. shell::take_newest(texture()) returns the latest frame.

    std::int64_t texture() const { return texture_; }
    /// Returns metadata of the latest video frame, or std::nullopt before the first one.
    const std::optional<bridge::VideoFrame>& frame() const { return frame_; }
    QSize frame_size() const { return frame_ ? QSize(frame_->width, frame_->height) : QSize(); }
    /// Returns false for video frames that must not be shown because of their size. After the remote display
    /// has changed its size, some frames of the old size may still arrive, and positions are mapped by the
    /// known size.
    bool has_expected_size(QSize picture) const;
    /// Returns the part of the remote desktop that the video shows, in remote pixels.
    QRect remote_rect() const;
    RemoteViewMode view_mode() const { return view_mode_; }
    void set_view_mode(RemoteViewMode mode);

    // Statistics and settings

    const std::optional<bridge::VideoReceiveStats>& statistics() const { return statistics_; }
    const std::optional<FrameRates>& rates() const { return rates_; }
    const DisplayPathSnapshot& display_path() const { return display_path_; }
    const AdaptiveResolution& adaptive_resolution() const { return adaptive_resolution_; }
    /// Returns the longer side of the video frames to request. It is small while the session is hidden.
    int max_dimension() const;

    // Components

    SessionLink link;
    RemoteInput input;
    ClipboardSync clipboard_sync;
    SessionSound sound;
    SessionVideoOptions video_options;
    DisplayResolutionRequestTracker display_resolution;
    SessionPath path;

    // Called by the view

    void set_shown(bool shown);
    void update_view_size(QSizeF size, double pixel_ratio) {
        adaptive_resolution_.update_view_size(size, pixel_ratio);
    }

    // Called by the tab

    void set_session(std::int64_t session);
    void end();

    /// Time after which a hidden session requests small video frames.
    std::chrono::milliseconds background_delay = std::chrono::seconds(2);

 Q_SIGNALS:
    void changed();
    /// Emitted when the texture has a new video frame. Not emitted again until that frame has been taken.
    void frame_available();
    /// Emitted for the first video frame of the tab.
    void first_frame_available();

 private:
    void restart_session_timers();
    void set_background(bool background);
    void show_refused_options(const QString& why);
    std::string in_log(std::string_view line) const;
    QFuture<void> attach_display_texture();

    QFuture<void> session_frame_poll();
    void apply_updates(const bridge::VideoFrameResult& updates);
    void lose_link(const bridge::SessionLinkLost& why);
    void handle_frame(const bridge::VideoFrame& frame);
    void choose_display_path(const bridge::VideoFrame& frame);
    QFuture<void> pump_lent_frames();
    void apply_supported_resolutions(const bridge::SupportedResolutions& report);
    QFuture<void> sample_statistics();

    Library& library_;
    const QString label_;

    // Video
    const std::int64_t texture_;
    std::optional<bridge::VideoFrame> frame_;
    FrameSizeGuard size_guard_;
    RemoteViewMode view_mode_ = RemoteViewMode::Fit;
    DisplayPathSnapshot display_path_;
    bool lent_frame_pending_ = false;
    bool pumping_ = false;

    // Requests and their results
    bool polling_ = false;
    bool background_ = false;  // requests small video frames, because the session is hidden
    AdaptiveResolution adaptive_resolution_;
    int last_resolutions_ = 0;
    std::optional<bridge::VideoReceiveStats> statistics_;
    std::optional<FrameRates> rates_;
    FrameStatisticsSampler sampler_;
    QTimer poll_timer_, statistics_timer_, background_timer_;
};

}  // namespace quillomar::app
