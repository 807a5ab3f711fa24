#include "app/ui/theme/animated_value.h"

namespace quillomar::app {
namespace {

bool all_instant = false;

}  // namespace

QEasingCurve cubic_bezier(double x1, double y1, double x2, double y2) {
    QEasingCurve curve(QEasingCurve::BezierSpline);
    curve.addCubicBezierSegment({x1, y1}, {x2, y2}, {1, 1});
    return curve;
}

AnimatedValue::AnimatedValue(QWidget* widget, int milliseconds, const QEasingCurve& curve) : widget_(widget) {
    setDuration(milliseconds);
    setEasingCurve(curve);
}

void AnimatedValue::animate_to(double target) {
    if (all_instant || !widget_->isVisible()) return jump_to(target);
    if (state() == Running ? endValue().toDouble() == target : value_ == target) return;
    stop();
    setStartValue(value_);
    setEndValue(target);
    start();
}

void AnimatedValue::jump_to(double target) {
    stop();
    if (value_ == target) return;
    value_ = target;
    widget_->update();
}

void AnimatedValue::set_instant(bool instant) { all_instant = instant; }

void AnimatedValue::updateCurrentValue(const QVariant& value) {
    if (state() != Running) return;
    value_ = value.toDouble();
    widget_->update();
}

}  // namespace quillomar::app
