#pragma once

#include <QRectF>
#include <optional>

/// Where a remote picture lies in its view, and which remote pixel is under the pointer.
namespace quillomar::app {

enum class RemoteViewMode { Fit, Stretch, Original };

/// In the view's own pixels; empty when there is nothing to place. `Original` may be larger than the view.
QRectF place_remote_frame(QSizeF view, QSize frame, RemoteViewMode mode);

/// The remote pixel under a point of the view: the nearest one for a point beside the picture, and at the
/// picture's edge that at the remote screen's. Nothing when either rectangle is empty.
std::optional<QPointF> map_point_to_remote(const QRectF& placed, QPointF point, const QRect& remote);

}  // namespace quillomar::app
