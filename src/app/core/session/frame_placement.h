#pragma once

#include <QRect>
#include <optional>

/// Places the remote picture in its view, and maps points of the view to remote pixels.
namespace quillomar::app {

enum class RemoteViewMode { Fit, Stretch, Original };

/// Returns the picture's rectangle in the view's coordinates. Empty if the view or the picture is empty. With
/// `Original`, it may be larger than the view.
QRectF place_remote_frame(QSizeF view, QSize frame, RemoteViewMode mode);

/// Returns the remote pixel that is shown in the middle of a pixel of the view. Pixels outside the picture
/// are mapped to the nearest remote pixel, and the picture's first and last pixels to the edges of the remote
/// screen. `frame` is the size of the video frames. Returns std::nullopt if either rectangle is empty.
std::optional<QPoint> map_point_to_remote(const QRect& placed, QPoint point, const QRect& remote,
                                          QSize frame);

}  // namespace quillomar::app
