#pragma once

#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QTimer>
#include <optional>

#include "app/ui/controls/spinner.h"

namespace quillomar::app {

/// Reloads a page when the user pulls its top down with the pointer, or turns the mouse wheel further up at
/// the top. The wheel has no effect if it has only just scrolled to the top.
class PullToRefresh : public QWidget {
    Q_OBJECT
 public:
    explicit PullToRefresh(QAbstractScrollArea* area);

    /// Call this when the page has been reloaded.
    void end();

 Q_SIGNALS:
    void pulled();

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    bool handle_wheel(int angle);
    void pull(double distance);
    void release();

    QAbstractScrollArea* const area_;
    std::optional<double> pressed_at_;
    double distance_ = 0;  ///< pixels that the page has been pulled down so far
    bool refreshing_ = false;
    QElapsedTimer scrolled_;  ///< since the mouse wheel was last used for scrolling
    QTimer wheel_idle_timer_;
    SpinnerAnimation spinner_;
};

}  // namespace quillomar::app
