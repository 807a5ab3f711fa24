#include "app/ui/controls/spinner.h"

#include <QTime>
#include <QTimerEvent>

namespace quillomar::app {
namespace {

constexpr int kFrameMs = 33;
constexpr int kTurnMs = 1000;

}  // namespace

void SpinnerAnimation::set_spinning(bool spinning) {
    if (spinning == timer_.isActive()) return;
    if (spinning)
        timer_.start(kFrameMs, this);
    else
        timer_.stop();
    widget_->update();
}

void SpinnerAnimation::draw(QPainter& painter, const QRectF& box, const QColor& colour, double stroke) const {
    const double half = stroke / 2;
    const int start = -(QTime::currentTime().msecsSinceStartOfDay() % kTurnMs) * 360 * 16 / kTurnMs;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(colour, stroke, Qt::SolidLine, Qt::RoundCap));
    painter.drawArc(box.adjusted(half, half, -half, -half), start, 270 * 16);
    painter.restore();
}

void SpinnerAnimation::timerEvent(QTimerEvent*) {
    if (widget_->isVisible()) widget_->update();
}

Spinner::Spinner(const char* name, int side, ThemeColor colour) : colour_(colour), spinner_(this) {
    setObjectName(name);
    setFixedSize(side, side);
}

void Spinner::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    spinner_.draw(painter, rect(), colour_.now());
}

void Spinner::showEvent(QShowEvent*) { spinner_.set_spinning(true); }
void Spinner::hideEvent(QHideEvent*) { spinner_.set_spinning(false); }

}  // namespace quillomar::app
