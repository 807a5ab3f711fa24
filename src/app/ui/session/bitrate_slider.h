#pragma once

#include <QAbstractSlider>

#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// Lets the user choose a factor from 0.5 to 1.5. Emits `factor_changed()` for each step, and
/// `factor_committed()` at the end.
class BitrateSlider : public QAbstractSlider {
    Q_OBJECT
 public:
    BitrateSlider(const char* name, const LocalizedText& label);

    /// Shows the actual factor.
    void set_factor(double factor);

    QSize sizeHint() const override { return {200, 24}; }

 Q_SIGNALS:
    void factor_changed(double factor);
    void factor_committed();

 protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    void choose_at(double x);
    double groove() const;

    double factor_ = 1;  // can be between two steps after set_factor()
};

}  // namespace quillomar::app
