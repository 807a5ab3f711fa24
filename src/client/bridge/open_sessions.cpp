#include "client/bridge/open_sessions.h"

#include <fmt/format.h>

#include "base/make_leaked.h"
#include "client/video/frame_routing.h"

namespace quillomar::client::bridge {

std::unexpected<ConnectErrorInfo> session_not_found(std::int64_t id) {
    return fail(ConnectErrorInfo{ConnectErrorKind::InvalidSession, "invalid_session",
                                 fmt::format("session handle not found: {}", id)});
}

OpenSessions& OpenSessions::instance() {
    static auto& sessions = base::make_leaked<OpenSessions>();
    return sessions;
}

std::int64_t OpenSessions::insert_session(std::shared_ptr<client::Session> session) {
    const std::int64_t id = state_.change([](State& state) { return ++state.last_id; });
    session_opened(id);
    state_.change([&](State& state) { state.sessions.emplace(id, std::move(session)); });
    return id;
}

OpenSessions::Found OpenSessions::find(std::int64_t id) const {
    return state_.read([&](const State& state) -> Found {
        const auto found = state.sessions.find(id);
        if (found == state.sessions.end()) return session_not_found(id);
        return found->second;
    });
}

OpenSessions::Found OpenSessions::remove(std::int64_t id) {
    auto removed = state_.change([&](State& state) { return state.sessions.extract(id); });
    session_closed(id);
    if (removed.empty()) return session_not_found(id);
    return std::move(removed.mapped());
}

bool OpenSessions::empty() const {
    return state_.read([](const State& state) { return state.sessions.empty(); });
}

}  // namespace quillomar::client::bridge
