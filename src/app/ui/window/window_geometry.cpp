#include "app/ui/window/window_geometry.h"

#include <algorithm>

namespace quillomar::app {

constexpr QSize kMinLargeSize{1200, 800};
constexpr double kShare = 0.85;
// Estimated height; the real one is known only after the desktop has created it.
constexpr int kTitleBar = 40;

/// Returns the part of `place` below the title bar, because saved frames don't include it.
QRect below_title_bar(const QRect& place) { return place.adjusted(0, kTitleBar, 0, 0); }

std::optional<QRect> fitting_window_frame(const QRect& frame, const std::vector<QRect>& screens) {
    const auto shown = [&](const QRect& screen) {
        const QRect part = screen.intersected(frame);
        return part.width() * part.height();
    };
    const auto screen = std::ranges::max_element(screens, {}, shown);
    if (!frame.isValid() || screen == screens.end() || shown(*screen) == 0) return std::nullopt;
    if (screen->contains(frame)) return frame;
    const QRect room = below_title_bar(*screen);
    QRect fitting(frame.topLeft(), frame.size().boundedTo(room.size()));
    fitting.moveLeft(std::clamp(fitting.left(), room.left(), room.right() - fitting.width() + 1));
    fitting.moveTop(std::clamp(fitting.top(), room.top(), room.bottom() - fitting.height() + 1));
    return fitting;
}

QRect default_large_window_frame(const QRect& screen) {
    const QSize size = (screen.size() * kShare).expandedTo(kMinLargeSize).boundedTo(screen.size());
    const QPoint middle(screen.width() - size.width(), screen.height() - size.height());
    return below_title_bar({screen.topLeft() + middle / 2, size});
}

}  // namespace quillomar::app
