#include "app/ui/session/bitrate_slider.h"

#include <QMouseEvent>
#include <QPainter>

#include "app/ui/controls/focus_glow.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kStep = 0.05;
constexpr double kKnob = 14;
constexpr double kValue = 44;  // width of the number at the right end

}  // namespace

BitrateSlider::BitrateSlider(const char* name, const LocalizedText& label) {
    setObjectName(name);
    setAccessibleName(label.to_string());
    setRange(10, 30);  // limits in steps of kStep
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setCursor(Qt::PointingHandCursor);
    new FocusGlow(this, kControlRadius);
    connect(this, &QAbstractSlider::valueChanged, this, [this](int steps) {
        factor_ = steps * kStep;
        update();
        Q_EMIT factor_changed(factor_);
        if (!isSliderDown()) Q_EMIT factor_committed();  // changed with the keyboard or the mouse wheel
    });
}

void BitrateSlider::set_factor(double factor) {
    factor_ = factor;
    const QSignalBlocker quiet(this);
    if (!isSliderDown()) setValue(qRound(factor / kStep));
    update();
}

double BitrateSlider::groove() const { return width() - kValue - kKnob; }

void BitrateSlider::choose_at(double x) {
    const double share = std::clamp((x - kKnob / 2) / groove(), 0.0, 1.0);
    setValue(minimum() + qRound(share * (maximum() - minimum())));
}

void BitrateSlider::mousePressEvent(QMouseEvent* event) {
    setSliderDown(true);
    choose_at(event->position().x());
}

void BitrateSlider::mouseMoveEvent(QMouseEvent* event) {
    if (isSliderDown()) choose_at(event->position().x());
}

void BitrateSlider::mouseReleaseEvent(QMouseEvent*) {
    setSliderDown(false);
    Q_EMIT factor_committed();
}

void BitrateSlider::paintEvent(QPaintEvent*) {
    constexpr double kGroove = 4;
    const double share = (factor_ / kStep - minimum()) / (maximum() - minimum());
    const double knob = kKnob / 2 + share * groove();
    const double middle = height() / 2.0;
    QPainter painter(this);
    const QRectF line(kKnob / 2, middle - kGroove / 2, groove(), kGroove);
    draw_box(painter, line, kGroove / 2, QColor(255, 255, 255, 0x26));
    draw_box(painter, QRectF(line.topLeft(), QPointF(knob, line.bottom())), kGroove / 2, kMediaAccent);
    draw_box(painter, QRectF(knob - kKnob / 2, middle - kKnob / 2, kKnob, kKnob), kKnob / 2, Qt::white);
    draw_text(painter, QRectF(width() - kValue, 0, kValue, height()),
              QStringLiteral("× ") + QString::number(factor_, 'f', 2), {11, 400, true}, kMediaForeground,
              Qt::AlignRight);
}

}  // namespace quillomar::app
