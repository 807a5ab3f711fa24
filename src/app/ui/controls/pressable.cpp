#include "app/ui/controls/pressable.h"

#include <QEvent>
#include <QKeyEvent>

namespace quillomar::app {

Pressable::Pressable(const char* name, Words words, double radius, int glow)
    : words_(std::move(words)),
      glow_(new FocusGlow(this, radius, FocusGlow::When::KeyboardFocus, glow)),
      hover_(this, 90),
      press_(this, 90) {
    setObjectName(name);
    setText(words_.now());
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus);  // not by a click, so that the glow appears only for keyboard users
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(this, &QAbstractButton::pressed, this, &Pressable::follow);
    connect(this, &QAbstractButton::released, this, &Pressable::follow);
}

void Pressable::say(Words words) {
    words_ = std::move(words);
    const QString now = words_.now();
    if (now == text()) return;
    setText(now);
    updateGeometry();
}

void Pressable::set_usable(bool usable) {
    QWidget* const beside = parentWidget();
    if (!usable && hasFocus() && beside) {
        focus_waits_ = true;
        beside->setFocus();
    }
    setEnabled(usable);
    if (usable && std::exchange(focus_waits_, false) && beside->hasFocus()) setFocus(Qt::TabFocusReason);
}

bool Pressable::event(QEvent* event) {
    const bool result = QAbstractButton::event(event);
    switch (event->type()) {
        case QEvent::LanguageChange:
            setText(words_.now());
            updateGeometry();
            break;
        case QEvent::EnabledChange:
            setCursor(isEnabled() ? Qt::PointingHandCursor : Qt::ArrowCursor);
            follow();
            break;
        case QEvent::Enter:
        case QEvent::Leave: follow(); break;
        default: break;
    }
    return result;
}

void Pressable::keyPressEvent(QKeyEvent* event) {
    // QAbstractButton only handles the space bar.
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (enter && !event->isAutoRepeat()) return click();
    QAbstractButton::keyPressEvent(event);
}

void Pressable::follow() {
    hover_.to(hovered() ? 1 : 0);
    press_.to(isEnabled() && isDown() ? 1 : 0);
}

}  // namespace quillomar::app
