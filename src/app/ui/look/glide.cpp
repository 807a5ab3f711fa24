#include "app/ui/look/glide.h"

namespace quillomar::app {
namespace {

bool all_instant = false;

}  // namespace

QEasingCurve cubic(double x1, double y1, double x2, double y2) {
    QEasingCurve curve(QEasingCurve::BezierSpline);
    curve.addCubicBezierSegment({x1, y1}, {x2, y2}, {1, 1});
    return curve;
}

Glide::Glide(QWidget* widget, int milliseconds, const QEasingCurve& curve) : widget_(widget) {
    setDuration(milliseconds);
    setEasingCurve(curve);
}

void Glide::to(double target) {
    if (all_instant || !widget_->isVisible()) return jump(target);
    if (state() == Running ? endValue().toDouble() == target : place_ == target) return;
    stop();
    setStartValue(place_);
    setEndValue(target);
    start();
}

void Glide::jump(double target) {
    stop();
    if (place_ == target) return;
    place_ = target;
    widget_->update();
}

void Glide::set_instant(bool instant) { all_instant = instant; }

void Glide::updateCurrentValue(const QVariant& value) {
    if (state() != Running) return;
    place_ = value.toDouble();
    widget_->update();
}

}  // namespace quillomar::app
