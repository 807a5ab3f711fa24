#pragma once

#include <QVariantAnimation>
#include <QWidget>

namespace quillomar::app {

/// Returns a cubic Bézier curve with these two control points.
QEasingCurve cubic_bezier(double x1, double y1, double x2, double y2);

/// An animated number. It moves gradually to its target and repaints its widget on the way. Without movement
/// it uses no CPU time.
class AnimatedValue : public QVariantAnimation {
 public:
    AnimatedValue(QWidget* widget, int milliseconds, const QEasingCurve& curve = QEasingCurve::Linear);

    void animate_to(double target);
    void jump_to(double target);
    operator double() const { return value_; }

    /// If true, all numbers jump to their targets. For tests and screenshots.
    static void set_instant(bool instant);

 protected:
    void updateCurrentValue(const QVariant& value) override;

 private:
    QWidget* const widget_;
    double value_ = 0;
};

}  // namespace quillomar::app
