#include "app/ui/controls/popover.h"

#include <QEvent>
#include <QPainter>

#include "app/ui/controls/layout.h"
#include "app/ui/controls/scroll_page.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {
namespace {

constexpr int kArrowWidth = 18;
constexpr int kArrowHeight = 9;
constexpr int kWindowEdge = 10;
constexpr GlassStyle kGlass{kCardRadius, kPopoverShadow, &AppPalette::surface, 0.94, 24};

class Popover : public Overlay {
 public:
    Popover(QWidget* context, const QRect& anchor, int width, QWidget* content, PopoverBackground background)
        : Overlay(context, kGlass, 120), anchor_(anchor), width_(width), background_(background) {
        setObjectName("popover");
        setAccessibleName("popover");
        open(column({new ScrollArea(content)}));
    }

 protected:
    QRect panel_geometry(QSize window) const override {
        const PopoverPosition place = popover_position(window, anchor_, width_);
        const int preferred_height = panel()->heightForWidth(width_);
        // The arrow overlaps the anchor by one pixel.
        if (place.below) {
            const int top = anchor_.top() + anchor_.height() - 1 + kArrowHeight;
            return {place.left, top, width_, std::min(preferred_height, window.height() - top - kWindowEdge)};
        }
        const int bottom = anchor_.top() + 1 - kArrowHeight;
        const int height = std::min(preferred_height, bottom - kWindowEdge);
        return {place.left, bottom - height, width_, height};
    }

    bool eventFilter(QObject* watched, QEvent* event) override {
        // The anchor moves when the window is resized.
        if (event->type() == QEvent::Resize && watched == parent()) dismiss();
        return Overlay::eventFilter(watched, event);
    }

    void paint_panel(QPainter& painter, const QRectF& panel) override {
        const bool on_page = background_ == PopoverBackground::Page;
        const QColor fill = on_page ? faded(app_palette().surface, kGlass.alpha) : kOverlayFill;
        const QColor outline = on_page ? app_palette().separator : kOverlayEdge;
        if (on_page) {
            Overlay::paint_panel(painter, panel);
        } else {
            draw_shadow(painter, panel, kGlass.radius, kGlass.shadow);
            draw_box(painter, panel, kGlass.radius, fill, outline);
        }
        const PopoverPosition place = popover_position(size(), anchor_, width_);
        const QRectF arrow(panel.left() + place.arrow - kArrowWidth / 2.0,
                           place.below ? panel.top() - kArrowHeight : panel.bottom(), kArrowWidth,
                           kArrowHeight);
        draw_popover_arrow(painter, arrow, place.below, fill, outline);
        // Removes the panel's border at the base of the arrow.
        const double line = hairline(painter);
        const double edge = place.below ? panel.top() : panel.bottom() - line;
        painter.fillRect(QRectF(arrow.left() + 1, edge, kArrowWidth - 2, line), fill);
    }

 private:
    const QRect anchor_;
    const int width_;
    const PopoverBackground background_;
};

}  // namespace

PopoverPosition popover_position(QSize window, const QRect& anchor, int width) {
    constexpr int kGap = 8;
    constexpr int kRoom = 180;      // minimum space below the anchor; otherwise the popover opens above it
    constexpr int kArrowEdge = 15;  // minimum distance from the panel's edge to the arrow's middle
    const int bottom = anchor.top() + anchor.height();
    const int middle = anchor.left() + anchor.width() / 2;
    const int left =
        std::max(kWindowEdge, std::min(middle - width / 2, window.width() - width - kWindowEdge));
    return {.below = window.height() > bottom + kGap + kRoom,
            .left = left,
            .arrow = std::clamp(middle - left, kArrowEdge, std::max(kArrowEdge, width - kArrowEdge))};
}

QFuture<QVariant> show_popover(QWidget* context, const QRect& anchor, int width, QWidget* content,
                               PopoverBackground background) {
    return (new Popover(context, anchor, width, content, background))->closed();
}

QFuture<QVariant> show_popover(QWidget* anchor, int width, QWidget* content, PopoverBackground background) {
    const QRect place(anchor->mapTo(anchor->window(), QPoint()), anchor->size());
    return show_popover(anchor, place, width, content, background);
}

}  // namespace quillomar::app
