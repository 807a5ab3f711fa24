#include "app/ui/window/typing_guard.h"

#include <QCoreApplication>
#include <QInputEvent>

namespace quillomar::app {
namespace {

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

}  // namespace

TypingGuard::TypingGuard(QObject* parent) : QObject(parent) { qApp->installEventFilter(this); }

void TypingGuard::content_changed() {
    if (handles_input_) return;
    discards_keys_ = true;
    change_ = base::monotonic_now();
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
    return true;
}

bool TypingGuard::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            last_key_ = {};
            discards_keys_ = false;
            [[fallthrough]];
        case QEvent::MouseButtonRelease: note_input(); return false;
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
        case QEvent::InputMethod:
            note_key(time_typed(*event));
            if (!discards_keys_) note_input();
            // Otherwise the key could still be a shortcut.
            if (discards_keys_ && event->type() == QEvent::ShortcutOverride) event->accept();
            return discards_keys_;
        default: return false;
    }
}

}  // namespace quillomar::app
