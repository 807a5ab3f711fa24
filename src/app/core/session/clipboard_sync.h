#pragma once

#include <QObject>
#include <QTimer>

#include "app/core/common/library.h"
#include "app/core/common/stage.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// What is copied here can be pasted on the remote computer, and the other way round, while the session is
/// shown.
class ClipboardSync : public QObject {
    Q_OBJECT
 public:
    ClipboardSync(Library& library, Stage& stage, const LiveSession& session);

    /// Looks at the local clipboard now and then, until it is told not to.
    void watch(bool on) { on ? timer_.start() : timer_.stop(); }
    void apply_remote_clipboard_text(std::string text);
    void tell_remote_text_too_large();

 private:
    void begin_anew();
    QFuture<void> check_local_clipboard();
    void take_answer(const std::optional<bridge::ConnectErrorInfo>& error, const std::string& text);

    Library& library_;
    Stage& stage_;
    const LiveSession& session_;
    QTimer timer_;
    std::string last_synced_text_;      // both sides have it
    bool came_from_there_ = false;      // that text
    std::string last_notice_text_;      // the person knows that it can't be sent
    std::int64_t settled_change_ = -1;  // of the local clipboard: there is nothing more to do about it
    bool host_capabilities_notice_shown_ = false;
    bool checking_ = false;
};

}  // namespace quillomar::app
