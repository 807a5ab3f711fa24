#include "app/ui/window/typing_guard.h"

#include <QCoreApplication>
#include <QEvent>

namespace quillomar::app {

TypingGuard::TypingGuard(QObject* parent) : QObject(parent) {
    typing_.setSingleShot(true);
    connect(&typing_, &QTimer::timeout, this, [this] { discards_keys_ = false; });
    qApp->installEventFilter(this);
}

void TypingGuard::content_changed() {
    if (handles_input_) return;
    discards_keys_ = true;
    if (typing_.remainingTimeAsDuration() < reaction) typing_.start(reaction);
}

void TypingGuard::note_input() {
    if (std::exchange(handles_input_, true)) return;
    QMetaObject::invokeMethod(
        this, [this] { handles_input_ = false; }, Qt::QueuedConnection);
}

bool TypingGuard::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            typing_.stop();
            discards_keys_ = false;
            [[fallthrough]];
        case QEvent::MouseButtonRelease: note_input(); return false;
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
        case QEvent::InputMethod:
            typing_.start(pause);
            if (!discards_keys_) note_input();
            // Otherwise the key could still be a shortcut.
            if (discards_keys_ && event->type() == QEvent::ShortcutOverride) event->accept();
            return discards_keys_;
        default: return false;
    }
}

}  // namespace quillomar::app
