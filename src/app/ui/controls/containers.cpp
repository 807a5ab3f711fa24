#include "app/ui/controls/containers.h"

#include <QPainter>

#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

Card::Card(QLayout* content, int padding) {
    content->setContentsMargins(padding, padding, padding, padding);
    setLayout(content);
}

void Card::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, app_palette().surface, app_palette().separator);
}

class GroupedSection::Rows : public QWidget {
 public:
    Rows() { setLayout(column({})); }

 protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& theme = app_palette();
        QPainter painter(this);
        draw_box(painter, rect(), kCardRadius, theme.surface, theme.separator);
        for (int i = 0; i < layout()->count(); ++i) {
            const QWidget* const row = layout()->itemAt(i)->widget();
            if (row->isHidden() || row->y() == 0) continue;
            painter.fillRect(QRectF(12, row->y(), width() - 12, hairline(painter)), theme.separator);
        }
    }
};

GroupedSection::GroupedSection(LocalizedText header, const std::vector<QWidget*>& rows) : rows_(new Rows) {
    auto* const title = new Label(std::move(header), kSmall, &AppPalette::label_secondary);
    title->setContentsMargins(4, 2, 0, 6);
    setLayout(column({title, rows_}));
    set_rows(rows);
}

void GroupedSection::set_rows(const std::vector<QWidget*>& rows) {
    clear(*rows_->layout());
    for (QWidget* const row : rows) rows_->layout()->addWidget(row);
}

Divider::Divider(Qt::Orientation orientation) {
    if (orientation == Qt::Horizontal)
        setFixedHeight(1);
    else
        setFixedWidth(1);
}

void Divider::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    QRectF line = rect();
    if (height() == 1)
        line.setHeight(hairline(painter));
    else
        line.setWidth(hairline(painter));
    painter.fillRect(line, app_palette().separator);
}

}  // namespace quillomar::app
