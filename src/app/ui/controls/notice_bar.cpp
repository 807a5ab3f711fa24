#include "app/ui/controls/notice_bar.h"

#include <QEvent>
#include <QPainter>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {

NoticeBar::NoticeBar(QWidget* window, Words text, Words action) : QWidget(window) {
    setObjectName("notice");
    QHBoxLayout* const content = row(
        {stretched(new Label("notice-text", std::move(text), kBody, QColor(Qt::white)))}, {16, 10, 16, 10});
    if (!action.empty()) {
        auto* const button =
            new MacButton("notice-action", std::move(action), MacButtonVariant::Plain, MacButtonSize::Small);
        connect(button, &QAbstractButton::clicked, this, &NoticeBar::pressed);
        add(*content, {12, button});
    }
    setLayout(content);
    window->installEventFilter(this);
    place();
    show();
}

void NoticeBar::place() {
    const QSize window = parentWidget()->size();
    const int width = std::min({sizeHint().width(), 720, window.width() - 48});
    const int height = heightForWidth(width);
    setGeometry((window.width() - width) / 2, window.height() - 48 - height, width, height);
    raise();
}

bool NoticeBar::eventFilter(QObject* watched, QEvent* event) {
    if (watched == parent() && event->type() == QEvent::Resize) place();
    return false;
}

void NoticeBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, QColor(0x2C, 0x2C, 0x2E), QColor(255, 255, 255, 0x26));
}

}  // namespace quillomar::app
