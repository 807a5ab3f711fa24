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

std::optional<QPoint> map_point_to_remote(const QRect& placed, QPoint point, const QRect& remote,
                                          QSize frame) {
    if (placed.isEmpty() || remote.isEmpty()) return std::nullopt;
    /// `at` is relative to the picture, which has `length` pixels and shows `count` remote ones.
    const auto along = [](int at, int length, int count, int frame_length) {
        // In full screen, the pointer can't move any further.
        if (at <= 0) return 0;
        if (at >= length - 1) return count - 1;
        // Video frames have even sizes. If that of the display is odd, its last row or column is repeated.
        const bool has_repeated_end = count % 2 == 1 && frame_length <= count + 1;
        const int shown = has_repeated_end ? count + 1 : count;
        return std::min(static_cast<int>((at + 0.5) * shown / length), count - 1);
    };
    const QPoint at = point - placed.topLeft();
    return remote.topLeft() + QPoint(along(at.x(), placed.width(), remote.width(), frame.width()),
                                     along(at.y(), placed.height(), remote.height(), frame.height()));
}

}  // namespace quillomar::app
