#include "app/ui/controls/list_row.h"

#include <QPainter>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

ListRow::ListRow(const char* name, LocalizedText title, RowAction action)
    : ClickableWidget(name, std::move(title), kCardRadius), action_(action) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    if (action == RowAction::Press) return;
    setFocusPolicy(Qt::NoFocus);
    unsetCursor();
}

bool ListRow::hitButton(const QPoint& place) const {
    return action_ == RowAction::Press && rect().contains(place);
}

void ListRow::paintEvent(QPaintEvent*) {
    if (action_ == RowAction::Nothing) return;
    // Draws this row's part of the box around all rows, so that the box keeps its round corners.
    QPainter painter(this);
    painter.setClipRect(rect());
    draw_box(painter, QRectF(parentWidget()->rect()).translated(-pos()), kCardRadius,
             faded(app_palette().hover_fill, hover()));
}

MacListRow::MacListRow(const char* name, LocalizedText title, QWidget* leading, QWidget* trailing,
                       RowAction action)
    : ListRow(name, title, action) {
    auto* const text = new Label(std::move(title));
    text->set_lines(1);
    QHBoxLayout* const content = row({}, {12, 8, 12, 8});
    if (leading) {
        QWidget* const place = make_widget(row({centred(leading)}));
        place->setFixedWidth(18);
        add(*content, {place, 10});
    }
    add(*content, {stretched(text)});
    if (trailing) add(*content, {10, trailing});
    setLayout(content);
}

}  // namespace quillomar::app
