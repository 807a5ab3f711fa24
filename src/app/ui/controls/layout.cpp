#include "app/ui/controls/layout.h"

namespace quillomar::app {
namespace {

/// Space before an item. It disappears while the item is hidden or empty.
class Gap : public QSpacerItem {
 public:
    Gap(int size, Qt::Orientation orientation)
        : QSpacerItem(0, 0, QSizePolicy::Fixed, QSizePolicy::Fixed),
          size_(orientation == Qt::Horizontal ? QSize(size, 0) : QSize(0, size)) {}

    void set_item(const QLayoutItem* item) { item_ = item; }

    QSize sizeHint() const override {
        const bool gone = item_ && (item_->isEmpty() || item_->sizeHint() == QSize(0, 0));
        return gone ? QSize(0, 0) : size_;
    }
    QSize minimumSize() const override { return sizeHint(); }
    QSize maximumSize() const override {
        return size_.width() > 0 ? QSize(sizeHint().width(), QLAYOUTSIZE_MAX)
                                 : QSize(QLAYOUTSIZE_MAX, sizeHint().height());
    }

 private:
    const QSize size_;
    const QLayoutItem* item_ = nullptr;
};

template <typename Box>
Box* make_box_layout(const std::vector<LayoutItem>& items, QMargins margins) {
    auto* const layout = new Box;
    layout->setContentsMargins(margins);
    layout->setSpacing(0);
    add(*layout, items);
    return layout;
}

}  // namespace

LayoutItem LayoutItem::stretched(int share) const {
    LayoutItem item = *this;
    item.stretch_ = share;
    return item;
}

LayoutItem LayoutItem::aligned(Qt::Alignment alignment) const {
    LayoutItem item = *this;
    item.alignment_ = alignment;
    return item;
}

void add(QBoxLayout& layout, const std::vector<LayoutItem>& items) {
    const bool across = layout.direction() == QBoxLayout::LeftToRight;
    Gap* gap = nullptr;
    for (const LayoutItem& item : items) {
        if (!item.widget_ && !item.layout_) {
            if (item.stretch_ > 0) {
                layout.addStretch(item.stretch_);
                gap = nullptr;
            } else {
                gap = new Gap(item.gap_, across ? Qt::Horizontal : Qt::Vertical);
                layout.addItem(gap);
            }
            continue;
        }
        if (item.widget_) {
            QSizePolicy policy = item.widget_->sizePolicy();
            if (across && item.stretch_ > 0) {
                // Stretches even buttons, which have a fixed width.
                policy.setHorizontalPolicy(QSizePolicy::Expanding);
                item.widget_->setSizePolicy(policy);
            }
            // In a column, widgets with a fixed width are aligned to the left.
            const bool fixed = policy.horizontalPolicy() == QSizePolicy::Fixed;
            const Qt::Alignment alignment =
                item.alignment_ || across || !fixed ? item.alignment_ : Qt::AlignLeft;
            layout.addWidget(item.widget_, item.stretch_, alignment);
        } else {
            layout.addLayout(item.layout_, item.stretch_);
            layout.setAlignment(item.layout_, item.alignment_);
        }
        if (gap) gap->set_item(layout.itemAt(layout.count() - 1));
        gap = nullptr;
    }
}

QVBoxLayout* column(const std::vector<LayoutItem>& items, QMargins margins) {
    return make_box_layout<QVBoxLayout>(items, margins);
}
QHBoxLayout* row(const std::vector<LayoutItem>& items, QMargins margins) {
    return make_box_layout<QHBoxLayout>(items, margins);
}

QWidget* make_widget(QLayout* content, const char* name) {
    auto* const widget = new QWidget;
    widget->setObjectName(name);
    widget->setLayout(content);
    return widget;
}

void clear(QLayout& layout) {
    while (QLayoutItem* const item = layout.takeAt(0)) {
        if (QWidget* const widget = item->widget()) {
            widget->hide();
            widget->deleteLater();  // not now, because the widget itself may have caused this call
        }
        if (QLayout* const inner = item->layout()) clear(*inner);
        delete item;
    }
}

}  // namespace quillomar::app
