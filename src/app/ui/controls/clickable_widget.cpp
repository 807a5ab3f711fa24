#include "app/ui/controls/clickable_widget.h"

#include <QEvent>
#include <QKeyEvent>

namespace quillomar::app {

ClickableWidget::ClickableWidget(const char* name, LocalizedText localized, double radius, int glow)
    : text_(std::move(localized)),
      glow_(new FocusGlow(this, radius, FocusGlow::When::KeyboardFocus, glow)),
      hover_(this, 90),
      press_(this, 90) {
    setObjectName(name);
    show_text();
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus);  // not by a click, so that the glow appears only for keyboard users
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(this, &QAbstractButton::pressed, this, &ClickableWidget::update_animations);
    connect(this, &QAbstractButton::released, this, &ClickableWidget::update_animations);
}

void ClickableWidget::set_text(LocalizedText localized) {
    text_ = std::move(localized);
    if (text_.to_string() != text()) show_text();
}

/// QAbstractButton treats a letter after "&" as a shortcut, and hides the "&" from screen readers. Names of
/// computers can contain both.
void ClickableWidget::show_text() {
    setText(text_.to_string());
    setShortcut({});
    setAccessibleName(text());
    updateGeometry();
}

void ClickableWidget::set_enabled_keeping_focus(bool usable) {
    QWidget* const parent = parentWidget();
    if (!usable && hasFocus() && parent) {
        parent_keeps_focus_ = true;
        parent->setFocus();
    }
    setEnabled(usable);
    if (usable && std::exchange(parent_keeps_focus_, false) && parent->hasFocus())
        setFocus(Qt::TabFocusReason);
}

bool ClickableWidget::event(QEvent* event) {
    const bool result = QAbstractButton::event(event);
    switch (event->type()) {
        case QEvent::EnabledChange:
            setCursor(isEnabled() ? Qt::PointingHandCursor : Qt::ArrowCursor);
            update_animations();
            break;
        case QEvent::Enter:
        case QEvent::Leave: update_animations(); break;
        default: break;
    }
    return result;
}

void ClickableWidget::changeEvent(QEvent* event) {
    QAbstractButton::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) show_text();
}

void ClickableWidget::keyPressEvent(QKeyEvent* event) {
    // QAbstractButton only handles the space bar.
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (enter && !event->isAutoRepeat()) return click();
    QAbstractButton::keyPressEvent(event);
}

void ClickableWidget::update_animations() {
    hover_.animate_to(hovered() ? 1 : 0);
    press_.animate_to(isEnabled() && isDown() ? 1 : 0);
}

}  // namespace quillomar::app
