#include "app/core/session/frame_placement.h"

#include <algorithm>

namespace quillomar::app {

QRectF place_remote_frame(QSizeF view, QSize frame, RemoteViewMode mode) {
    if (view.isEmpty() || frame.isEmpty()) return {};
    QSizeF size = frame;
    if (mode == RemoteViewMode::Fit) size.scale(view, Qt::KeepAspectRatio);
    if (mode == RemoteViewMode::Stretch) size = view;
    return {QPointF((view.width() - size.width()) / 2, (view.height() - size.height()) / 2), size};
}

std::optional<QPointF> map_point_to_remote(const QRectF& placed, QPointF point, const QRect& remote) {
    if (placed.isEmpty() || remote.isEmpty()) return std::nullopt;
    const auto along = [](double at, double from, double length, int first, int count) {
        const bool at_end = at >= from + length - 1;  // in full screen, the pointer can't move any further
        const double part = at_end ? 1 : std::max((at - from) / length, 0.0);
        return first + std::min(part * count, count - 1.0);
    };
    return QPointF(along(point.x(), placed.x(), placed.width(), remote.x(), remote.width()),
                   along(point.y(), placed.y(), placed.height(), remote.y(), remote.height()));
}

}  // namespace quillomar::app
