#pragma once

#include <QRectF>
#include <optional>

/// Places the remote picture in its view, and maps points of the view to remote pixels.
namespace quillomar::app {

enum class RemoteViewMode { Fit, Stretch, Original };

/// Returns the picture's rectangle in the view's coordinates. Empty if the view or the picture is empty. With
/// `Original`, it may be larger than the view.
QRectF place_remote_frame(QSizeF view, QSize frame, RemoteViewMode mode);

/// Returns the remote pixel at a point of the view. Points outside the picture are mapped to the nearest
/// remote pixel, and the picture's last pixel to the remote screen's edge. Returns std::nullopt if either
/// rectangle is empty.
std::optional<QPointF> map_point_to_remote(const QRectF& placed, QPointF point, const QRect& remote);

}  // namespace quillomar::app
