#include "app/ui/window/typing_guard.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>

#include "app/ui/controls/overlay.h"
#include "app/ui/session/remote_video_view.h"

namespace quillomar::app {
namespace {

/// Most connections and requests take less time than this.
constexpr std::chrono::seconds kMaxWait{10};
const QEvent::Type kInputHandled = static_cast<QEvent::Type>(QEvent::registerEventType());

/// Returns when the user pressed or released the key. A busy app handles it later.
Instant time_typed(const QEvent& event) {
    constexpr std::chrono::minutes kMaxDelay{1};
    const Instant now = base::monotonic_now();
    const auto* const input = dynamic_cast<const QInputEvent*>(&event);
    if (!input) return now;
    // A local X server uses the same clock: the lower 32 bits of its milliseconds.
    const auto now_in_ms = std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch());
    const std::chrono::milliseconds delay(static_cast<quint32>(now_in_ms.count()) -
                                          static_cast<quint32>(input->timestamp()));
    return delay < kMaxDelay ? now - delay : now;
}

/// Returns true if the key presses a button, submits a field or answers a dialog.
bool activates_control(const QKeyEvent& press) {
    if (press.isAutoRepeat()) return false;
    const int key = press.key();
    QWidget* const focused = QApplication::focusWidget();
    const bool is_button = qobject_cast<QAbstractButton*>(focused);
    if (key == Qt::Key_Space) return is_button;
    if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
    return is_button || qobject_cast<QLineEdit*>(focused) || Overlay::around(focused);
}

}  // namespace

TypingGuard::TypingGuard(QObject* parent) : QObject(parent) { qApp->installEventFilter(this); }

void TypingGuard::content_changed() {
    const Instant now = base::monotonic_now();
    if (handles_input_ || now < std::exchange(awaited_until_, {})) return;
    discards_keys_ = true;
    change_ = now;
}

void TypingGuard::note_key(Instant typed) {
    if (typed >= change_ + reaction && typed >= last_key_ + pause) discards_keys_ = false;
    last_key_ = typed;
}

void TypingGuard::note_input() {
    if (std::exchange(handles_input_, true)) return;
    // Handled before all pending events, because changes that these make aren't a result of the input.
    QCoreApplication::postEvent(this, new QEvent(kInputHandled), Qt::HighEventPriority);
}

bool TypingGuard::event(QEvent* event) {
    if (event->type() != kInputHandled) return QObject::event(event);
    handles_input_ = false;
    // Users of a remote desktop continue to type there after they have clicked a button next to it.
    const auto* const desktop = qobject_cast<RemoteVideoView*>(QApplication::focusWidget());
    if (desktop && desktop->is_live()) awaited_until_ = {};
    return true;
}

bool TypingGuard::eventFilter(QObject* watched, QEvent* event) {
    const Instant now = base::monotonic_now();
    switch (event->type()) {
        case QEvent::Show:
        case QEvent::Close:
            if (qobject_cast<Overlay*>(watched) && !event->spontaneous()) content_changed();
            return false;
        // If another window was active, the user sees a change only now, and may have typed until now.
        case QEvent::WindowActivate: change_ = last_key_ = now; return false;
        case QEvent::MouseButtonPress:
            last_key_ = {};
            awaited_until_ = qobject_cast<QAbstractButton*>(watched) ? now + kMaxWait : Instant();
            discards_keys_ = false;
            [[fallthrough]];
        case QEvent::MouseButtonRelease: note_input(); return false;
        case QEvent::ShortcutOverride:  // each key press begins with it
        case QEvent::InputMethod: awaited_until_ = {}; [[fallthrough]];
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
            note_key(time_typed(*event));
            if (!discards_keys_) note_input();
            if (event->type() == QEvent::KeyPress && !discards_keys_ &&
                activates_control(static_cast<const QKeyEvent&>(*event)))
                awaited_until_ = now + kMaxWait;
            // Otherwise the key could still be a shortcut.
            if (discards_keys_ && event->type() == QEvent::ShortcutOverride) event->accept();
            return discards_keys_;
        default: return false;
    }
}

}  // namespace quillomar::app
