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
Instant time_typed(const QKeyEvent& event) {
    constexpr std::chrono::minutes kMaxDelay{1};
    const Instant now = base::monotonic_now();
    // A local X server uses the same clock: the lower 32 bits of its milliseconds.
    const auto now_in_ms = std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch());
    const std::chrono::milliseconds delay(static_cast<quint32>(now_in_ms.count()) -
                                          static_cast<quint32>(event.timestamp()));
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
    if (is_key_held_) discarded_key_ = last_key_;
    const Instant now = base::monotonic_now();
    if (handles_input_ || now < std::exchange(awaited_until_, {})) return;
    discards_keys_ = true;
    change_time_ = now;
}

void TypingGuard::session_reconnected() {
    if (is_key_held_) discarded_key_ = last_key_;
    awaited_until_ = {};
    if (discards_keys_ || base::monotonic_now() >= last_key_time_ + pause) return;
    discards_keys_ = true;
    change_time_ = {};  // the user knows the content
}

void TypingGuard::note_key(Instant typed) {
    if (typed >= last_key_time_ + pause) {
        discarded_key_.reset();  // released in another window, because held keys are repeated faster
        if (typed >= change_time_ + reaction) discards_keys_ = false;
    }
    last_key_time_ = typed;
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
        case QEvent::WindowActivate: change_time_ = last_key_time_ = now; return false;
        case QEvent::MouseButtonPress:
            last_key_time_ = {};
            last_key_.reset();
            awaited_until_ = qobject_cast<QAbstractButton*>(watched) ? now + kMaxWait : Instant();
            discards_keys_ = false;
            [[fallthrough]];
        case QEvent::MouseButtonRelease: note_input(); return false;
        case QEvent::InputMethod:
            awaited_until_ = {};
            note_key(now);
            if (!discards_keys_) note_input();
            return discards_keys_;
        case QEvent::ShortcutOverride:  // each key press begins with it
        case QEvent::KeyPress:
        case QEvent::KeyRelease: return discards_key(*static_cast<QKeyEvent*>(event));
        default: return false;
    }
}

bool TypingGuard::discards_key(QKeyEvent& event) {
    const int key = event.key();
    note_key(time_typed(event));
    const bool discarded = discards_keys_ || key == discarded_key_;
    if (!discarded) note_input();
    switch (event.type()) {
        case QEvent::ShortcutOverride:
            // The X server repeats held keys, and Qt doesn't always recognize that.
            if (std::exchange(last_key_, key) != key && !event.text().isEmpty()) awaited_until_ = {};
            is_key_held_ = true;
            if (discarded) event.accept();  // otherwise the key could still be a shortcut
            break;
        case QEvent::KeyPress:
            if (!discarded && activates_control(event)) awaited_until_ = base::monotonic_now() + kMaxWait;
            break;
        default:
            if (event.isAutoRepeat()) break;
            if (key == last_key_) is_key_held_ = false;
            if (key == discarded_key_) discarded_key_.reset();
    }
    return discarded;
}

}  // namespace quillomar::app
