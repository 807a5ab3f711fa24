#include "app/ui/controls/popover_menu.h"

#include <QEvent>
#include <QPainter>

#include "app/core/common/coroutine.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/popover.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

class MenuRow : public ClickableWidget {
 public:
    MenuRow(const PopoverMenuOption& option, bool current, int number)
        : ClickableWidget("", option.label, kInnerRadius, 0), current_(current) {
        setObjectName(QString("menu-%1").arg(number));
        setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    }
    QSize sizeHint() const override { return {100, 26}; }

 protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& theme = app_palette();
        const bool marked = hovered() || hasFocus();
        QPainter painter(this);
        if (marked) draw_box(painter, rect(), kInnerRadius, theme.accent);
        if (current_)
            draw_icon(painter, QRectF(8, 0, 16, height()), "check2", 14,
                      marked ? QColor(Qt::white) : theme.accent);
        draw_text(painter, QRectF(28, 0, width() - 36, height()), text(), kBody,
                  marked ? QColor(Qt::white) : theme.label_primary);
    }

 private:
    const bool current_;
};

QWidget* menu_of(const std::vector<PopoverMenuOption>& options, const QVariant& current) {
    QVBoxLayout* const rows = column({}, {5, 5, 5, 5});
    QWidget* const menu = make_widget(rows, "popover-menu");
    for (const PopoverMenuOption& option : options) {
        auto* const row = new MenuRow(option, option.value == current, rows->count());
        QObject::connect(row, &MenuRow::clicked, row,
                         [row, value = option.value] { close_overlay(row, value); });
        rows->addWidget(row);
    }
    return menu;
}

}  // namespace

QFuture<QVariant> open_popover_menu(QWidget* anchor, const std::vector<PopoverMenuOption>& options,
                                    const QVariant& current, int width) {
    return show_popover(anchor, width, menu_of(options, current));
}

QFuture<QVariant> open_popover_menu(QWidget* context, const QRect& anchor,
                                    const std::vector<PopoverMenuOption>& options) {
    constexpr int kWidth = 200;
    return show_popover(context, anchor, kWidth, menu_of(options, {}));
}

PopoverMenuButton::PopoverMenuButton(const char* name, LocalizedText label,
                                     std::vector<PopoverMenuOption> options, int width)
    : ClickableWidget(name, {}), label_(std::move(label)), options_(std::move(options)), width_(width) {
    setSizePolicy(width > 0 ? QSizePolicy::Fixed : QSizePolicy::Preferred, QSizePolicy::Fixed);
    connect(this, &QAbstractButton::clicked, this, &PopoverMenuButton::open);
}

void PopoverMenuButton::set_options(std::vector<PopoverMenuOption> options) {
    options_ = std::move(options);
    refresh();
}

void PopoverMenuButton::show_current(QVariant value) {
    current_ = std::move(value);
    refresh();
}

void PopoverMenuButton::refresh() {
    const auto current =
        std::ranges::find_if(options_, [&](const auto& option) { return option.value == current_; });
    set_text(current == options_.end() ? LocalizedText() : current->label);
    setAccessibleName(label_.to_string() + " " + text());
}

void PopoverMenuButton::changeEvent(QEvent* event) {
    ClickableWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

QFuture<void> PopoverMenuButton::open() {
    const int width = std::clamp(width_ > 0 ? width_ : this->width(), 200, 360);
    const QVariant value = co_await open_popover_menu(this, options_, current_, width);
    if (value.isValid() && value != current_) Q_EMIT chosen(value);
}

QSize PopoverMenuButton::sizeHint() const { return {width_ > 0 ? width_ : 200, 22}; }

void PopoverMenuButton::paintEvent(QPaintEvent*) {
    constexpr double kEdge = 8;
    constexpr double kChevron = 14;
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    draw_box(painter, rect(), kControlRadius, theme.control_fill, theme.separator);
    draw_text(painter, QRectF(kEdge, 0, width() - 2 * kEdge - 6 - kChevron, height()), text(), kBody,
              theme.label_primary);
    draw_icon(painter, QRectF(width() - kEdge - kChevron, 0, kChevron, height()), "chevron-expand", kChevron,
              theme.label_secondary);
}

}  // namespace quillomar::app
