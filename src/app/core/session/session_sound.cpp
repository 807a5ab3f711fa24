#include "app/core/session/session_sound.h"

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "client/bridge/calls.h"

namespace quillomar::app {

SessionSound::SessionSound(Library& library, const LiveSession& session)
    : library_(library), session_(session) {
    // A new session of the client library isn't muted.
    connect(&session, &LiveSession::renewed, this, [this] {
        if (std::exchange(muted_, false)) set_muted(true);
    });
}

QFuture<void> SessionSound::toggle_session_mute() { return set_muted(!muted_); }

QFuture<void> SessionSound::set_muted(bool muted) {
    const std::int64_t session = session_.session();
    const auto answer = co_await library_.ask<call::session_set_audio_muted>(session, muted);
    if (session != session_.session()) co_return;
    if (answer.error) {
        log_warn("session", muted ? "muting the sound failed" : "unmuting the sound failed",
                 answer.error->message);
    } else {
        muted_ = muted;
    }
    Q_EMIT changed();
}

}  // namespace quillomar::app
