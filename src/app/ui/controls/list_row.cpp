#include "app/ui/controls/list_row.h"

#include <QPainter>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/look/drawing.h"

namespace quillomar::app {

MacListRow::MacListRow(const char* name, Words title, QWidget* leading, QWidget* trailing, Does does)
    : Pressable(name, title), does_(does) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    if (does == Does::Nothing) {
        setFocusPolicy(Qt::NoFocus);
        unsetCursor();
    }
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

QSize MacListRow::sizeHint() const { return layout()->sizeHint().expandedTo({0, 28}); }

bool MacListRow::hitButton(const QPoint& place) const {
    return does_ == Does::Press && rect().contains(place);
}

void MacListRow::paintEvent(QPaintEvent*) {
    if (does_ == Does::Nothing) return;
    // Its part of the box that holds the rows, so the corners stay round.
    QPainter painter(this);
    painter.setClipRect(rect());
    draw_box(painter, QRectF(parentWidget()->rect()).translated(-pos()), kCardRadius,
             faded(app_palette().hover_fill, hover()));
}

}  // namespace quillomar::app
