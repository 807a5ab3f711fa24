#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/library.h"
#include "app/core/session/live_session.h"

namespace quillomar::app {

/// Whether the sound of a remote desktop is played here.
class SessionSound : public QObject {
    Q_OBJECT
 public:
    SessionSound(Library& library, const LiveSession& session);

    bool muted() const { return muted_; }
    QFuture<void> toggle_session_mute();

 Q_SIGNALS:
    void changed();

 private:
    /// Only what the library has done is so.
    QFuture<void> set_muted(bool muted);

    Library& library_;
    const LiveSession& session_;
    bool muted_ = false;
};

}  // namespace quillomar::app
