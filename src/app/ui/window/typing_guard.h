#pragma once

#include <QObject>
#include <chrono>
#include <optional>

#include "base/clock.h"

class QKeyEvent;

namespace quillomar::app {

/// Keeps typed text away from content that the user hasn't expected. If another page, session or dialog
/// receives the keys, and that isn't the result of the user's last click or key, keys are discarded until the
/// user has had time to see the change and has paused in typing, or until the next click.
///
/// All changes that the app makes while it handles a click or a key are results of it. After the user has
/// pressed a button or submitted a field, the next change is a result, too, unless it takes more than ten
/// seconds or the user types something else first.
///
/// A key that the user still holds when another page, session or dialog appears isn't repeated there, even if
/// the change is a result of it: a long press of Enter on a computer's card doesn't reach that computer.
class TypingGuard : public QObject {
    Q_OBJECT
 public:
    explicit TypingGuard(QObject* parent);

    /// Must be called when another page or session receives the keys. Dialogs and popovers are noticed
    /// without a call.
    void content_changed();
    /// Must be called when the session that receives the keys has reconnected. Discards the rest of the text
    /// that the user is typing, because its beginning may be lost.
    void session_reconnected();

    /// Time that a user needs to see a change.
    std::chrono::milliseconds reaction{500};
    /// Time without a key after which the user is no longer typing the same text.
    std::chrono::milliseconds pause{1000};

 protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    bool discards_key(QKeyEvent& event);
    void note_key(Instant typed);
    void note_input();

    bool discards_keys_ = false;
    Instant change_time_;    ///< time when the user could first see the last unexpected change
    Instant last_key_time_;  ///< time when the user pressed or released the last key
    Instant awaited_until_;  ///< until then, the next change is the result of the user's last click or key
    bool handles_input_ = false;
    std::optional<int> last_key_;       ///< last key that the user has pressed since the last click
    bool is_key_held_ = false;          ///< true until the user releases that key
    std::optional<int> discarded_key_;  ///< key that the user has held since before the last change
};

}  // namespace quillomar::app
