#pragma once

#include <QObject>
#include <chrono>

#include "base/clock.h"

namespace quillomar::app {

/// Keeps typed text away from content that the user hasn't expected. If the window's content changes without
/// a click or a key having caused it, keys are discarded until the user has had time to see the change and
/// has paused in typing, or until the next click.
///
/// A change can take some seconds. So after a click, or a key that activates a control, changes are expected
/// until the user types something else.
class TypingGuard : public QObject {
    Q_OBJECT
 public:
    explicit TypingGuard(QObject* parent);

    /// Must be called for each change of what receives the keys, except for dialogs and popovers. Ignores
    /// changes that the user's input causes.
    void content_changed();
    /// Call this when a session is shown or hidden. Users continue to type into a session after a click, so
    /// they don't wait for a change then.
    void set_in_session(bool in_session);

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
    Instant awaited_until_;  ///< until then, a change is the result of the user's last click or key
    bool in_session_ = false;
    bool handles_input_ = false;
};

}  // namespace quillomar::app
