#pragma once

#include <map>
#include <memory>

#include "app/core/session/remote_session.h"

namespace quillomar::app {

/// The remote desktop of each tab that the registry has, and whether one fills the screen.
class RemoteSessions : public QObject {
    Q_OBJECT
 public:
    RemoteSessions(Library& library, Stage& stage, SessionRegistry& sessions,
                   TransmitResolutionStore& transmit_resolution);

    /// Lives until the tab is gone, and a little longer: until the event loop runs again.
    RemoteSession& of(std::int64_t tab) const { return *by_tab_.at(tab); }

    /// The session that is shown has the whole screen, without the tabs. A new tab begins it, and it stays on
    /// from tab to tab. A session that ends before its first picture ends it.
    bool full_view() const { return full_view_; }
    void set_full_view(bool on);

    /// Who can give a tab a new session. False, and nothing has changed, when that was done too often.
    std::function<QFuture<bool>(std::int64_t tab)> reconnect_session_tab = [](std::int64_t) {
        return QtFuture::makeReadyFuture(false);
    };

 Q_SIGNALS:
    void full_view_changed();

 private:
    void refresh();
    void add(const SessionTab& tab);

    Library& library_;
    Stage& stage_;
    SessionRegistry& sessions_;
    TransmitResolutionStore& transmit_resolution_;
    std::map<std::int64_t, std::unique_ptr<RemoteSession>> by_tab_;
    std::int64_t active_ = 0;
    bool full_view_ = false;
};

}  // namespace quillomar::app
