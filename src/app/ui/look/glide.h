#pragma once

#include <QVariantAnimation>
#include <QWidget>

namespace quillomar::app {

/// A cubic Bézier curve by its two control points.
QEasingCurve cubic(double x1, double y1, double x2, double y2);

/// A number that glides to its target and repaints its widget on the way. At rest it costs nothing.
class Glide : public QVariantAnimation {
 public:
    Glide(QWidget* widget, int milliseconds, const QEasingCurve& curve = QEasingCurve::Linear);

    void to(double target);
    void jump(double target);
    operator double() const { return place_; }

    /// All of them jump, as tests and pictures need it.
    static void set_instant(bool instant);

 protected:
    void updateCurrentValue(const QVariant& value) override;

 private:
    QWidget* const widget_;
    double place_ = 0;
};

}  // namespace quillomar::app
