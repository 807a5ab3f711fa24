#include "app/ui/controls/list_row.h"

#include <QPainter>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {

ListRow::ListRow(const char* name, Words title, Does does)
    : Pressable(name, std::move(title), kCardRadius), does_(does) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    if (does == Does::Press) return;
    setFocusPolicy(Qt::NoFocus);
    unsetCursor();
}

bool ListRow::hitButton(const QPoint& place) const { return does_ == Does::Press && rect().contains(place); }

void ListRow::paintEvent(QPaintEvent*) {
    if (does_ == Does::Nothing) return;
    // Draws this row's part of the box around all rows, so that the box keeps its round corners.
    QPainter painter(this);
    painter.setClipRect(rect());
    draw_box(painter, QRectF(parentWidget()->rect()).translated(-pos()), kCardRadius,
             faded(app_palette().hover_fill, hover()));
}

MacListRow::MacListRow(const char* name, Words title, QWidget* leading, QWidget* trailing, Does does)
    : ListRow(name, title, does) {
    auto* const text = new Label(std::move(title));
    text->set_lines(1);
    QHBoxLayout* const content = row({}, {12, 8, 12, 8});
    if (leading) {
        QWidget* const place = box(row({centred(leading)}));
        place->setFixedWidth(18);
        add(*content, {place, 10});
    }
    add(*content, {stretched(text)});
    if (trailing) add(*content, {10, trailing});
    setLayout(content);
}

}  // namespace quillomar::app
