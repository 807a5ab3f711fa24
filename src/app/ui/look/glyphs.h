#pragma once

#include <QPainter>
#include <QPainterPath>

#include "app/core/common/device_os.h"

/// The signs that the app draws itself: status dots, logos of platforms, the arrow of a popover.
namespace quillomar::app {

/// What states are told by, everywhere.
enum class MacStatusKind {
    Ok,        ///< ready, online, signed in
    Warn,      ///< works, but not as it should
    Error,     ///< failed
    Off,       ///< offline, signed out
    Pending,   ///< under way
    Disabled,  ///< not enabled
};
enum class MacStatusShape { Filled, Hollow, Ring, Slash };  // a ring is drawn like a hollow dot

struct StatusDotStyle {
    QColor colour;
    MacStatusShape shape;
};
StatusDotStyle status_dot_style(MacStatusKind kind);

void draw_status_dot(QPainter& painter, const QRectF& box, const StatusDotStyle& style);

/// In units of its own: only the proportions count.
QPainterPath platform_logo_path(DeviceOs platform);
/// Moved and scaled into the middle of the square at the origin; the longer side takes `share` of it.
QPainterPath fit_path_to_square(const QPainterPath& path, double side, double share);
/// In the middle of the box, as large as its shorter side allows.
void draw_platform_logo(QPainter& painter, const QRectF& box, DeviceOs platform, const QColor& colour);

/// Its base has no outline, so it melts into the panel that it belongs to.
void draw_popover_arrow(QPainter& painter, const QRectF& box, bool up, const QColor& fill,
                        const QColor& outline);

}  // namespace quillomar::app
