#pragma once

#include <map>
#include <memory>

#include "app/core/session/remote_session.h"

namespace quillomar::app {

/// Creates the remote desktop for each tab of the registry. Knows whether one of them fills the screen.
class RemoteSessions : public QObject {
    Q_OBJECT
 public:
    RemoteSessions(Library& library, Navigator& navigator, SessionRegistry& sessions,
                   TransmitResolutionStore& transmit_resolution);

    /// Returns the tab's session. It is destroyed shortly after the tab has been closed, when the event loop
    /// runs again.
    RemoteSession& of(std::int64_t tab) const { return *by_tab_.at(tab); }

    /// Returns true if the active session fills the screen and the tabs are hidden. Opening a tab enables it,
    /// and it stays enabled when the user switches tabs. Closing the active tab disables it, and so does a
    /// session that ends before its first video frame.
    bool full_view() const { return full_view_; }
    void set_full_view(bool on);

    /// Replaces a lost session of the tab. Returns false, without any change, if the tab has reconnected too
    /// often.
    std::function<QFuture<bool>(std::int64_t tab)> reconnect_session_tab = [](std::int64_t) {
        return QtFuture::makeReadyFuture(false);
    };

 Q_SIGNALS:
    void full_view_changed();
    /// Emitted when a session has ended because the remote user has turned off remote control.
    void remote_control_turned_off(std::int64_t tab);

 private:
    void refresh();
    void add(const SessionTab& tab);

    Library& library_;
    Navigator& navigator_;
    SessionRegistry& sessions_;
    TransmitResolutionStore& transmit_resolution_;
    std::map<std::int64_t, std::unique_ptr<RemoteSession>> by_tab_;
    std::int64_t active_ = 0;
    bool full_view_ = false;
};

}  // namespace quillomar::app
