#include "app/core/session/remote_sessions.h"

#include <algorithm>

namespace quillomar::app {

RemoteSessions::RemoteSessions(Library& library, Navigator& navigator, SessionRegistry& sessions,
                               TransmitResolutionStore& transmit_resolution)
    : library_(library),
      navigator_(navigator),
      sessions_(sessions),
      transmit_resolution_(transmit_resolution) {
    connect(&sessions, &SessionRegistry::changed, this, &RemoteSessions::refresh);
    connect(&navigator, &Navigator::changed, this, [this] {  // other pages never fill the screen
        const auto& pages = navigator_.pages();
        if (!pages.empty() && pages.back() != Page::Sessions) set_full_view(false);
    });
}

void RemoteSessions::refresh() {
    const auto& tabs = sessions_.tabs();
    for (auto next = by_tab_.begin(); next != by_tab_.end();) {
        const auto at = next++;
        if (sessions_.find(at->first)) continue;
        if (at->first == active_) set_full_view(false);
        // Deleted later, because its view may still exist at this moment.
        at->second->end();
        by_tab_.extract(at).mapped().release()->deleteLater();
    }
    active_ = sessions_.active() ? sessions_.active()->id : 0;

    std::vector<std::int64_t> new_tabs;
    for (const SessionTab& tab : tabs) {
        if (const auto at = by_tab_.find(tab.id); at == by_tab_.end()) {
            add(tab);
            new_tabs.push_back(tab.id);
        } else if (sessions_.is_closing(tab.id)) {
            at->second->end();
        } else {
            at->second->set_session(tab.session);
        }
    }
    for (const std::int64_t tab : new_tabs) sessions_.set_texture(tab, of(tab).texture());
}

void RemoteSessions::add(const SessionTab& tab) {
    auto session = std::make_unique<RemoteSession>(library_, navigator_, transmit_resolution_, tab,
                                                   [this, id = tab.id] { return reconnect_session_tab(id); });
    // Don't use of() here: the session outlives its tab until the event loop runs again.
    connect(session.get(), &RemoteSession::changed, this, [this, id = tab.id, changed = session.get()] {
        const bool ended = changed->link.state() == SessionLinkState::Lost;
        if (id == active_ && ended && !changed->frame()) set_full_view(false);
    });
    connect(&session->link, &SessionLink::remote_control_turned_off, this,
            [this, id = tab.id] { Q_EMIT remote_control_turned_off(id); });
    by_tab_.emplace(tab.id, std::move(session));
    if (tab.id == active_) set_full_view(true);
}

void RemoteSessions::set_full_view(bool on) {
    if (std::exchange(full_view_, on) != on) Q_EMIT full_view_changed();
}

}  // namespace quillomar::app
