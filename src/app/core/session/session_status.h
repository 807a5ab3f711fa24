#pragma once

#include <QFuture>
#include <QObject>
#include <QTimer>
#include <optional>

#include "app/core/session/remote_sessions.h"
#include "client/bridge/connect_records.h"

namespace quillomar::app {

/// The connection status of the active session, or that of the app if there is no session.
struct SessionStatusState {
    std::optional<std::string> session_pop = {};  ///< name of its relay
    std::optional<std::uint32_t> pop_rtt_ms = {};
    std::optional<std::string> crypto_suite = {};
    std::optional<QString> connection_path = {};
    std::optional<bridge::PopProbeStatus> probe_status = {};
};

/// Requests the status from the client library every five seconds. Keeps the previous status if a request
/// fails.
class SessionStatus : public QObject {
    Q_OBJECT
 public:
    SessionStatus(Library& library, const SessionRegistry& sessions, const RemoteSessions& remote_sessions);

    const SessionStatusState& state() const { return state_; }
    void start_session_status_polling();
    void stop_session_status_polling() { poll_timer_.stop(); }

 Q_SIGNALS:
    void changed();

 private:
    QFuture<void> poll_session_status();

    Library& library_;
    const SessionRegistry& sessions_;
    const RemoteSessions& remote_sessions_;
    SessionStatusState state_;
    QTimer poll_timer_;
    int polls_ = 0;        // number of polls so far
    int newest_poll_ = 0;  // latest poll that was answered
};

}  // namespace quillomar::app
