#pragma once

#include <QObject>
#include <chrono>

#include "base/clock.h"

namespace quillomar::app {

/// Keeps typed text away from content that the user hasn't expected. If another page, session or dialog
/// receives the keys, and that isn't the result of the user's last click or key, keys are discarded until the
/// user has had time to see the change and has paused in typing, or until the next click.
///
/// All changes that the app makes while it handles a click or a key are results of it. After the user has
/// pressed a button or submitted a field, the next change is a result, too, unless it takes more than ten
/// seconds or the user types something else first.
class TypingGuard : public QObject {
    Q_OBJECT
 public:
    explicit TypingGuard(QObject* parent);

    /// Must be called when another page or session receives the keys. Dialogs and popovers are noticed
    /// without a call.
    void content_changed();

    /// Time that a user needs to see a change.
    std::chrono::milliseconds reaction{500};
    /// Time without a key after which the user is no longer typing the same text.
    std::chrono::milliseconds pause{1000};

 protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

 private:
    void note_key(Instant typed);
    void note_input();

    bool discards_keys_ = false;
    Instant change_;         ///< time when the user could first see the last unexpected change
    Instant last_key_;       ///< time when the user pressed or released the last key
    Instant awaited_until_;  ///< until then, the next change is the result of the user's last click or key
    bool handles_input_ = false;
};

}  // namespace quillomar::app
