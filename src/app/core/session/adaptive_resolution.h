#pragma once

#include <QObject>
#include <QSizeF>
#include <QTimer>
#include <chrono>
#include <optional>

#include "app/core/settings/transmit_resolution_store.h"

namespace quillomar::app {

/// The longer side of a view in device pixels, made even; nothing when it has no size.
std::optional<int> max_dimension_for(QSizeF size, double pixel_ratio);

/// What the pictures that such a view asks for by itself fit into, whatever shape the remote display has.
QSizeF first_picture_size(QSizeF view, double pixel_ratio);

/// How large the pictures of a session should be: as the view that shows them, or the remote display's full
/// size. The view's size counts once it has stopped changing.
class AdaptiveResolution : public QObject {
    Q_OBJECT
 public:
    explicit AdaptiveResolution(TransmitResolutionMode mode);

    TransmitResolutionMode mode() const { return mode_; }
    /// The longer side of the pictures to ask for.
    int max_dimension() const { return current_; }
    /// In device pixels; nothing before the first layout.
    std::optional<QSize> view_pixels() const;

    void set_mode(TransmitResolutionMode mode);
    void update_view_size(QSizeF size, double pixel_ratio);
    /// The longer side of the remote display, when it is known.
    void set_host_pixel_limit(std::optional<int> limit);

    /// How long a size has to last.
    std::chrono::milliseconds settles_after{1500};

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
    QTimer settles_;
};

}  // namespace quillomar::app
