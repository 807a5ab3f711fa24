#include "app/ui/window/typing_guard.h"

#include <QCoreApplication>
#include <QEvent>

namespace quillomar::app {

TypingGuard::TypingGuard(QObject* parent) : QObject(parent) {
    typing_.setSingleShot(true);
    connect(&typing_, &QTimer::timeout, this, [this] { qApp->removeEventFilter(this); });
}

void TypingGuard::start() {
    typing_.start(pause);
    qApp->installEventFilter(this);
}

bool TypingGuard::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::ShortcutOverride: event->accept(); return true;  // otherwise it could be a shortcut here
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
        case QEvent::InputMethod: typing_.start(pause); return true;
        case QEvent::MouseButtonPress:
            typing_.stop();
            qApp->removeEventFilter(this);
            return false;
        default: return false;
    }
}

}  // namespace quillomar::app
