#pragma once

#include <QObject>
#include <QTimer>

#include "app/core/common/library.h"
#include "app/core/common/navigator.h"
#include "app/core/session/live_session.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

/// Synchronizes copied text between this computer and the remote one, while the session is shown.
class ClipboardSync : public QObject {
    Q_OBJECT
 public:
    ClipboardSync(Library& library, Navigator& navigator, const LiveSession& session);

    /// Starts or stops periodic checks of the local clipboard.
    void watch(bool on) { on ? timer_.start() : timer_.stop(); }
    void apply_remote_clipboard_text(std::string text);
    void show_remote_text_too_large();

 private:
    void reset();
    QFuture<void> check_local_clipboard();
    /// Copies the text to the local clipboard. Returns false if the clipboard refuses it.
    bool copy_remote_text(const std::string& text);
    void handle_answer(const std::optional<bridge::ConnectErrorInfo>& error, const std::string& text);

    Library& library_;
    Navigator& navigator_;
    const LiveSession& session_;
    QTimer timer_;
    std::string last_synced_text_;            // text that was sent or received last
    bool is_from_remote_ = false;             // true if last_synced_text_ is from the remote computer
    bool copy_again_ = false;                 // true if the next check must copy the remote text again
    std::int64_t remote_change_count_ = -1;   // change count of the local clipboard with the remote text
    std::string last_notice_text_;            // text that can't be sent; the user has been notified
    std::int64_t handled_change_count_ = -1;  // change count of the local clipboard that has been handled
    bool host_capabilities_notice_shown_ = false;
    bool checking_ = false;
};

}  // namespace quillomar::app
