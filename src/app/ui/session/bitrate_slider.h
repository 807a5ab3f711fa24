#pragma once

#include <QAbstractSlider>

#include "app/core/common/words.h"

namespace quillomar::app {

/// Chooses a factor from 0.5 to 1.5 and shows it. `dragged()` comes at each step, `settled()` at the end.
class BitrateSlider : public QAbstractSlider {
    Q_OBJECT
 public:
    BitrateSlider(const char* name, const Words& label);

    /// Shows what is so.
    void set_factor(double factor);

    QSize sizeHint() const override { return {200, 24}; }

 Q_SIGNALS:
    void dragged(double factor);
    void settled();

 protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void choose_at(double x);
    double groove() const;

    double factor_ = 1;  // at first it may lie between two steps
};

}  // namespace quillomar::app
