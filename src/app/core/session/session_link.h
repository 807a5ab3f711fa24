#pragma once

#include <QTimer>
#include <functional>

#include "app/core/common/library.h"
#include "app/core/common/navigator.h"
#include "app/core/session/link_state.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// Monitors the connection between a session and its host. Reconnects if it is lost or seems to be frozen.
class SessionLink : public QObject {
    Q_OBJECT
 public:
    /// Replaces the tab's session with a new one. Returns false if the tab has reconnected too often.
    using Reconnect = std::function<QFuture<bool>()>;
    SessionLink(Library& library, Navigator& navigator, const LiveSession& session, Reconnect reconnect);

    SessionLinkState state() const { return state_; }
    LocalizedText status_text() const;
    /// Reports an error that doesn't affect the connection itself.
    void set_fault(SessionFault fault, const QString& detail);

    /// Returns true if the connection is lost, so that the session can't be polled any longer.
    bool is_lost() const { return lost_; }
    bool is_reconnecting() const { return reconnecting_; }
    /// Returns true if the session has reconnected too often. Only the user can connect it again.
    bool is_reconnect_paused() const;
    /// Reconnects because the user has requested it.
    void reconnect() { start_automatic_reconnect(); }
    void on_connection_lost(const bridge::SessionLinkLost& why);
    /// Call when the session becomes visible again. Reconnects if the connection was lost in the meantime, or
    /// shows why the session has ended.
    void on_shown();

    /// Call after each request for video frames.
    void on_polled(Duration took, bool frame_received);
    /// Call when a video frame has been accepted. Clears all errors.
    void on_frame_shown();

    /// Timeouts, which tests shorten.
    struct Timeouts {
        /// After this time, the picture may be frozen.
        std::chrono::milliseconds long_absence = std::chrono::seconds(5);
        /// Time for the host to respond after that.
        std::chrono::milliseconds resume_check = std::chrono::seconds(4);
    } timeouts;

 Q_SIGNALS:
    void changed();
    /// Emitted when the connection is lost because the remote user has turned off remote control.
    void remote_control_turned_off();
    /// Emitted when reconnecting has failed. The previous session may still be alive.
    void reconnect_failed();

 private:
    void reset();
    void set_state(SessionLinkState state);
    QFuture<void> start_automatic_reconnect();
    QFuture<void> check_whether_frozen();

    Library& library_;
    Navigator& navigator_;
    const LiveSession& session_;
    const Reconnect reconnect_;

    SessionLinkState state_ = SessionLinkState::Connecting;
    struct Fault {
        SessionFault kind;
        QString detail;
        bool operator==(const Fault&) const = default;
    };
    std::optional<Fault> fault_;
    bool lost_ = false;
    std::optional<HostScreenFailure> failure_;  // reason why the host has ended the session
    bool reconnecting_ = false;
    bool reconnect_budget_spent_ = false;

    std::int64_t frames_ = 0;  // total of all sessions
    std::int64_t frames_at_resume_ = 0;
    std::optional<Instant> last_frame_time_;
    bool stall_logged_ = false;
    QTimer resume_check_timer_;
};

}  // namespace quillomar::app
