#pragma once

#include <QRect>
#include <QString>
#include <optional>
#include <vector>

#include "base/json_record.h"

class QWidget;

/// Where the main window stands, kept from one run to the next.
namespace quillomar::app {

struct WindowPlace {
    std::vector<int> frame = {};  ///< x, y, width, height before it was maximised or full screen
    bool is_zoomed = false;
    bool is_fullscreen = false;
    JSON_RECORD(WindowPlace, or_default(frame), or_default(camel(is_zoomed)),
                or_default(camel(is_fullscreen)))
};

/// The frame, moved and made smaller as far as it doesn't fit into the screen on which most of it lies. The
/// screens may have changed since it was kept; nothing when it is on none of them.
std::optional<QRect> fitting_window_frame(const QRect& frame, const std::vector<QRect>& screens);

/// With its title bar 85 % of the screen, at least 1200 by 800 where there is room, in the middle.
QRect default_large_window_frame(const QRect& screen);

}  // namespace quillomar::app
