#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// Mutes and unmutes the audio of a remote desktop on this computer.
class SessionSound : public QObject {
    Q_OBJECT
 public:
    SessionSound(Library& library, const LiveSession& session);

    bool muted() const { return muted_; }
    QFuture<void> toggle_session_mute();

 Q_SIGNALS:
    void changed();

 private:
    /// Changes the state only if the library has succeeded.
    QFuture<void> set_muted(bool muted);

    Library& library_;
    const LiveSession& session_;
    bool muted_ = false;
};

}  // namespace quillomar::app
