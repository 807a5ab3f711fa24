#include "app/ui/controls/spinner.h"

#include <QTime>
#include <QTimerEvent>

namespace quillomar::app {
namespace {

constexpr int kFrame = 33;   // milliseconds per frame
constexpr int kTurn = 1000;  // milliseconds per turn

}  // namespace

void SpinnerAnimation::turn(bool turning) {
    if (turning == timer_.isActive()) return;
    if (turning)
        timer_.start(kFrame, this);
    else
        timer_.stop();
    widget_->update();
}

void SpinnerAnimation::draw(QPainter& painter, const QRectF& box, const QColor& colour, double stroke) const {
    const double half = stroke / 2;
    const int start = -(QTime::currentTime().msecsSinceStartOfDay() % kTurn) * 360 * 16 / kTurn;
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

void Spinner::showEvent(QShowEvent*) { spinner_.turn(true); }
void Spinner::hideEvent(QHideEvent*) { spinner_.turn(false); }

}  // namespace quillomar::app
