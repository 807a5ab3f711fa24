#include "app/ui/controls/label.h"

#include <QEvent>
#include <QPainter>
#include <cmath>

#include "app/ui/look/drawing.h"

namespace quillomar::app {

Label::Label(const char* name, Words words, const Type& type, Ink ink) : type_(type), ink_(ink) {
    setObjectName(name);
    setTextFormat(Qt::PlainText);
    setWordWrap(true);  // otherwise QLabel clears the size policy's height-for-width flag
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    say(std::move(words));
}

void Label::say(Words words) {
    words_ = std::move(words);
    const QString now = words_.now();
    if (now != text()) setText(now);
}

void Label::set_ink(Ink ink) {
    if (ink == ink_) return;
    ink_ = ink;
    update();
}

void Label::set_lines(int lines) {
    lines_ = lines;
    updateGeometry();
}

QSize Label::sizeHint() const {
    if (text().isEmpty()) return {0, 0};
    const QSizeF size = paragraph_size(text(), type_, QWIDGETSIZE_MAX, lines_);
    return QSize(static_cast<int>(std::ceil(size.width())), static_cast<int>(size.height()))
        .grownBy(contentsMargins());
}

QSize Label::minimumSizeHint() const {
    return {std::min(sizeHint().width(), 40), text().isEmpty() ? 0 : line_height(type_)};
}

int Label::heightForWidth(int width) const {
    if (text().isEmpty()) return 0;
    const QMargins edges = contentsMargins();
    const double room = width - edges.left() - edges.right();
    return static_cast<int>(std::ceil(paragraph_size(text(), type_, room, lines_).height())) + edges.top() +
           edges.bottom();
}

void Label::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_paragraph(painter, contentsRect(), text(), type_, ink_.now(), alignment() | Qt::AlignVCenter,
                   lines_);
}

void Label::changeEvent(QEvent* event) {
    QLabel::changeEvent(event);
    if (event->type() != QEvent::LanguageChange) return;
    say(words_);
    updateGeometry();
}

}  // namespace quillomar::app
