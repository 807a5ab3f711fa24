#include "app/ui/controls/label.h"

#include <QEvent>
#include <QPainter>
#include <cmath>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {

Label::Label(const char* name, LocalizedText localized, const TextStyle& type, ThemeColor colour)
    : type_(type), colour_(colour) {
    setObjectName(name);
    setTextFormat(Qt::PlainText);
    setWordWrap(true);  // otherwise QLabel clears the size policy's height-for-width flag
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    set_text(std::move(localized));
}

void Label::set_text(LocalizedText localized) {
    text_ = std::move(localized);
    const QString now = text_.to_string();
    if (now != text()) setText(now);
}

void Label::set_colour(ThemeColor colour) {
    if (colour == colour_) return;
    colour_ = colour;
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
    draw_paragraph(painter, contentsRect(), text(), type_, colour_.now(), alignment() | Qt::AlignVCenter,
                   lines_);
}

void Label::changeEvent(QEvent* event) {
    QLabel::changeEvent(event);
    if (event->type() != QEvent::LanguageChange) return;
    set_text(text_);
    updateGeometry();
}

}  // namespace quillomar::app
