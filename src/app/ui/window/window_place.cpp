#include "app/ui/window/window_place.h"

#include <algorithm>

namespace quillomar::app {

constexpr QSize kSmallestLarge{1200, 800};
constexpr double kShare = 0.85;

bool is_usable_window_frame(const QRect& frame, const std::vector<QRect>& screens) {
    return frame.isValid() &&
           std::ranges::any_of(screens, [&](const QRect& s) { return s.intersects(frame); });
}

QRect default_large_window_frame(const QRect& screen) {
    const QSize size = (screen.size() * kShare).expandedTo(kSmallestLarge).boundedTo(screen.size());
    return {screen.topLeft() + QPoint(screen.width() - size.width(), screen.height() - size.height()) / 2,
            size};
}

}  // namespace quillomar::app
