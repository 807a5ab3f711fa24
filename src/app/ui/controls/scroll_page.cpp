#include "app/ui/controls/scroll_page.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>

#include "app/ui/controls/layout.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {

/// A thin scroll handle. Replaces the scroll bar, which is hidden.
class ScrollArea::Handle : public QWidget {
 public:
    Handle(ScrollArea* area, ThemeColor colour)
        : QWidget(area), bar_(area->verticalScrollBar()), colour_(colour) {
        connect(bar_, &QScrollBar::valueChanged, this, qOverload<>(&QWidget::update));
        connect(bar_, &QScrollBar::rangeChanged, this, [this] { setVisible(bar_->maximum() > 0); });
        hide();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, handle(), 3, faded(colour_.now(), 0.5));
    }
    void mousePressEvent(QMouseEvent* event) override { from_ = event->position().y() - handle().top(); }
    void mouseMoveEvent(QMouseEvent* event) override {
        const double range = height() - handle().height();
        if (range > 0) bar_->setValue(qRound((event->position().y() - from_) / range * bar_->maximum()));
    }

 private:
    QRectF handle() const {
        const double all = bar_->maximum() + bar_->pageStep();
        const double length = std::max(24.0, height() * bar_->pageStep() / all);
        return {0, (height() - length) * bar_->value() / std::max(1, bar_->maximum()), 6, length};
    }

    QScrollBar* const bar_;
    const ThemeColor colour_;
    double from_ = 0;
};

ScrollArea::ScrollArea(QWidget* content, ThemeColor handle) : handle_(new Handle(this, handle)) {
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    viewport()->setAutoFillBackground(false);
    setWidget(content);
    content->setAutoFillBackground(false);
}

QSize ScrollArea::sizeHint() const { return widget()->sizeHint(); }

int ScrollArea::heightForWidth(int width) const {
    return widget()->hasHeightForWidth() ? widget()->heightForWidth(width) : widget()->sizeHint().height();
}

bool ScrollArea::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) updateGeometry();  // the content's size has changed
    return QScrollArea::event(event);
}

void ScrollArea::resizeEvent(QResizeEvent* event) {
    QScrollArea::resizeEvent(event);
    handle_->setGeometry(width() - 10, 4, 10, height() - 8);
    handle_->raise();
}

ScrollPage::ScrollPage(QLayout* content, int max_width)
    : ScrollArea(make_widget(content)), max_width_(max_width) {}

void ScrollPage::resizeEvent(QResizeEvent* event) {
    QMargins padding = page_padding(window_class_of(this));
    const int spare = width() - padding.left() - padding.right() - max_width_;
    if (spare > 0) padding += QMargins(spare / 2, 0, spare - spare / 2, 0);
    widget()->layout()->setContentsMargins(padding);
    ScrollArea::resizeEvent(event);
}

void ensure_visible(QWidget* widget) {
    constexpr int kMargin = 16;
    const auto scroll = [widget] {
        if (!widget->isVisible()) return;
        for (QWidget* around = widget->parentWidget(); around; around = around->parentWidget()) {
            if (auto* const page = qobject_cast<ScrollPage*>(around)) {
                QEvent grow(QEvent::LayoutRequest);
                QCoreApplication::sendEvent(page, &grow);
                const int top = widget->mapTo(page->widget(), QPoint()).y();
                page->ensureVisible(0, top + widget->height(), 0, kMargin);
                return page->ensureVisible(0, top, 0, kMargin);  // if the widget is too high, shows its top
            }
            // Updates all layouts now. Otherwise each one would notify the next one only after a delay.
            if (QLayout* const layout = around->layout()) {
                layout->invalidate();
                layout->activate();
            }
        }
    };
    QTimer::singleShot(0, widget, scroll);  // after the caller has updated the rest of the page
}

}  // namespace quillomar::app
