#include "app/core/session/session_status.h"

#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

constexpr std::chrono::seconds kPoll{5};

SessionStatus::SessionStatus(Library& library, const SessionRegistry& sessions,
                             const RemoteSessions& remote_sessions)
    : library_(library), sessions_(sessions), remote_sessions_(remote_sessions) {
    connect(&poll_timer_, &QTimer::timeout, this, &SessionStatus::poll_session_status);
    // Another tab may be active, or a failed connection may have measured the relays.
    connect(&sessions, &SessionRegistry::changed, this, [this] {
        if (poll_timer_.isActive()) poll_session_status();
    });
}

void SessionStatus::start_session_status_polling() {
    poll_timer_.start(kPoll);
    poll_session_status();
}

QFuture<void> SessionStatus::poll_session_status() {
    const int poll = ++polls_;
    const SessionTab* const active = sessions_.active();
    const auto probe = library_.ask<call::quillomar_get_pop_probe_status>();
    QFuture<std::expected<std::optional<std::string>, QString>> crypto;
    QFuture<std::expected<std::optional<std::uint32_t>, QString>> rtt;
    auto pop = QtFuture::makeReadyFuture(std::expected<std::optional<std::string>, QString>());
    SessionStatusState state;
    if (active) {
        state.connection_path = remote_sessions_.of(active->id).path.name();
        pop = library_.ask<call::session_pop_info>(active->session);
        rtt = library_.ask<call::session_pop_rtt_ms>(active->session);
        crypto = library_.ask<call::session_crypto>(active->session);
    } else {
        rtt = library_.ask<call::quillomar_get_pop_rtt_ms>();
        crypto = library_.ask<call::quillomar_get_session_crypto>();
    }
    const auto pop_now = co_await pop;
    const auto rtt_now = co_await rtt;
    const auto crypto_now = co_await crypto;
    const auto probe_now = co_await probe;
    if (poll < newest_poll_ || !pop_now || !rtt_now || !crypto_now || !probe_now) co_return;
    newest_poll_ = poll;
    state.session_pop = *pop_now;
    state.pop_rtt_ms = *rtt_now;
    state.crypto_suite = *crypto_now;
    state.probe_status = *probe_now;
    state_ = std::move(state);
    Q_EMIT changed();
}

}  // namespace quillomar::app
