#pragma once

#include <QTimer>
#include <functional>

#include "app/core/common/library.h"
#include "app/core/common/stage.h"
#include "app/core/session/link_state.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// How a session reaches its host, and what is done about a link that is lost, or may be.
class SessionLink : public QObject {
    Q_OBJECT
 public:
    /// Ends the tab's session and gives it a new one; false when that was done too often.
    using Reconnect = std::function<QFuture<bool>()>;
    SessionLink(Library& library, Stage& stage, const LiveSession& session, Reconnect reconnect);

    SessionLinkState state() const { return state_; }
    Words status_text() const;
    /// Something is wrong while the link itself holds.
    void set_fault(SessionFault fault, const QString& detail);

    /// The session can't be asked for news any more.
    bool is_lost() const { return lost_; }
    bool is_reconnecting() const { return reconnecting_; }
    void lose(const bridge::SessionLinkLost& why);
    /// Somebody looks at the session again: what has waited for them is done now.
    void look();

    /// After each question for news.
    void polled(Duration took, bool frame_came);
    /// One that is shown: then nothing can be wrong any more.
    void picture_came();

    /// Tests are less patient.
    struct Patience {
        std::chrono::milliseconds long_absence = std::chrono::seconds(5);  ///< the picture may be frozen
        std::chrono::milliseconds resume_check = std::chrono::seconds(4);  ///< for a sign of life after that
    } patience;

 Q_SIGNALS:
    void changed();
    /// There is no new session: the one before may still be alive.
    void stayed();

 private:
    void begin_anew();
    void set_state(SessionLinkState state);
    QFuture<void> start_automatic_reconnect();
    QFuture<void> check_whether_frozen();

    Library& library_;
    Stage& stage_;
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
    std::optional<HostScreenFailure> failure_;  // that ended the session
    bool reconnecting_ = false;
    bool reconnect_budget_spent_ = false;

    std::int64_t frames_ = 0;  // of all sessions
    std::int64_t frames_at_resume_ = 0;
    std::optional<Instant> last_frame_time_;
    bool stall_logged_ = false;
    QTimer resume_check_timer_;
};

}  // namespace quillomar::app
