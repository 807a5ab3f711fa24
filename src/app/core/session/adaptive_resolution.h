#pragma once

#include <QObject>
#include <QSizeF>
#include <QTimer>
#include <chrono>
#include <optional>

#include "app/core/settings/transmit_resolution_store.h"

namespace quillomar::app {

/// Returns the longer side of a view in device pixels, rounded up to an even number. Returns std::nullopt for
/// an empty view.
std::optional<int> max_dimension_for(QSizeF size, double pixel_ratio);

/// Returns the size to request for the first video frames, before the remote display's shape is known. It is
/// a square, so that every shape fits.
QSizeF first_picture_size(QSizeF view, double pixel_ratio);

/// Decides at which resolution a session requests its video: that of the view, or the remote display's full
/// resolution. Ignores the view's size until it has stopped changing.
class AdaptiveResolution : public QObject {
    Q_OBJECT
 public:
    explicit AdaptiveResolution(TransmitResolutionMode mode);

    TransmitResolutionMode mode() const { return mode_; }
    /// Returns the longer side of the video frames to request.
    int max_dimension() const { return current_; }
    /// Returns the view's size in device pixels, or std::nullopt before the first layout.
    std::optional<QSize> view_pixels() const;

    void set_mode(TransmitResolutionMode mode);
    void update_view_size(QSizeF size, double pixel_ratio);
    /// Sets the longer side of the remote display, if it is known.
    void set_host_pixel_limit(std::optional<int> limit);

    /// Time for which a size must stay the same before it is used.
    std::chrono::milliseconds settle_time{1500};

 Q_SIGNALS:
    void changed();

 private:
    void schedule();
    void step();
    std::optional<int> adaptive_target_dimension() const;
    void use(int dimension);

    TransmitResolutionMode mode_;
    int current_;
    QSizeF view_size_;
    double pixel_ratio_ = 1;
    std::optional<int> host_pixel_limit_;
    QTimer settle_timer_;
};

}  // namespace quillomar::app
