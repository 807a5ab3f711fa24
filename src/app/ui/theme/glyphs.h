#pragma once

#include <QPainter>
#include <QPainterPath>

#include "app/core/common/device_os.h"

/// Symbols that the app draws itself: status dots, logos of platforms, and the arrow of a popover.
namespace quillomar::app {

/// States that are shown as a dot.
enum class MacStatusKind {
    Ok,        ///< ready, online, signed in
    Warn,      ///< works, but with problems
    Error,     ///< failed
    Off,       ///< offline, signed out
    Pending,   ///< in progress
    Disabled,  ///< not enabled
};
enum class MacStatusShape { Filled, Hollow, Ring, Slash };  // a ring is drawn like a hollow dot

struct StatusDotStyle {
    QColor colour;
    MacStatusShape shape;
};
StatusDotStyle status_dot_style(MacStatusKind kind);

void draw_status_dot(QPainter& painter, const QRectF& box, const StatusDotStyle& style);

/// Returns the outline of a platform's logo. Only its proportions matter, not its size.
QPainterPath platform_logo_path(DeviceOs platform);
/// Scales the path and moves it into the middle of a square that starts at the origin. The longer side of the
/// path takes up `share` of the square.
QPainterPath fit_path_to_square(const QPainterPath& path, double side, double share);
/// Draws the logo in the middle of the box, as large as the box's shorter side allows.
void draw_platform_logo(QPainter& painter, const QRectF& box, DeviceOs platform, const QColor& colour);

/// Draws the arrow without an outline at its base, so that it merges with the popover's panel.
void draw_popover_arrow(QPainter& painter, const QRectF& box, bool up, const QColor& fill,
                        const QColor& outline);

}  // namespace quillomar::app
