#pragma once

#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QTimer>
#include <optional>

#include "app/ui/controls/spinner.h"

namespace quillomar::app {

/// Reloads a page whose top is pulled down: by the pointer, or by the wheel turned beyond it. A wheel that
/// has just scrolled up to the top doesn't count.
class PullToRefresh : public QWidget {
    Q_OBJECT
 public:
    explicit PullToRefresh(QAbstractScrollArea* area);

    /// The page is up to date again.
    void end();

 Q_SIGNALS:
    void pulled();

 protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    bool turned(int angle);
    void pull(double way);
    void let_go();

    QAbstractScrollArea* const area_;
    std::optional<double> pressed_at_;
    double way_ = 0;  ///< pulled so far, in pixels
    bool refreshing_ = false;
    QElapsedTimer scrolled_;  ///< since the wheel did something else
    QTimer wheel_rests_;
    Wheel wheel_;
};

}  // namespace quillomar::app
