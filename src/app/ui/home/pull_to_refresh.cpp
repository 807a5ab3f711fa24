#include "app/ui/home/pull_to_refresh.h"

#include <QMouseEvent>
#include <QScrollBar>

#include "app/ui/look/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kEnough = 80;        // pixels after which the page is reloaded
constexpr double kPixelsANotch = 40;  // per notch of the mouse wheel
constexpr int kNotch = 120;           // angle of a notch, in Qt's unit
constexpr std::chrono::milliseconds kRest{300};
constexpr int kSide = 36;
constexpr int kShadow = 6;

}  // namespace

PullToRefresh::PullToRefresh(QAbstractScrollArea* area) : QWidget(area), area_(area), wheel_(this) {
    setObjectName("pull-to-refresh");
    setAttribute(Qt::WA_TransparentForMouseEvents);
    resize(kSide + 2 * kShadow, kSide + 2 * kShadow);
    hide();
    scrolled_.start();
    wheel_rests_.setSingleShot(true);
    wheel_rests_.setInterval(kRest);
    connect(&wheel_rests_, &QTimer::timeout, this, &PullToRefresh::let_go);
    connect(area->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { scrolled_.restart(); });
    area->viewport()->installEventFilter(this);
}

bool PullToRefresh::eventFilter(QObject* watched, QEvent* event) {
    const auto at_top = [this] { return area_->verticalScrollBar()->value() == 0; };
    switch (event->type()) {
        case QEvent::Wheel:
            if (!at_top() || !turned(static_cast<QWheelEvent*>(event)->angleDelta().y())) break;
            event->accept();
            return true;
        case QEvent::MouseButtonPress:
            if (at_top()) pressed_at_ = static_cast<QMouseEvent*>(event)->globalPosition().y();
            break;
        case QEvent::MouseMove:
            if (pressed_at_) pull(static_cast<QMouseEvent*>(event)->globalPosition().y() - *pressed_at_);
            break;
        case QEvent::MouseButtonRelease:
            pressed_at_.reset();
            let_go();
            break;
        default: break;
    }
    return QWidget::eventFilter(watched, event);
}

bool PullToRefresh::turned(int angle) {
    if (angle <= 0) return false;
    if (refreshing_ || (way_ == 0 && !scrolled_.hasExpired(kRest.count()))) {
        scrolled_.restart();
        return true;
    }
    pull(way_ + kPixelsANotch * angle / kNotch);
    wheel_rests_.start();
    if (way_ >= kEnough) let_go();
    return true;
}

void PullToRefresh::pull(double way) {
    if (refreshing_) return;
    way_ = std::clamp(way, 0.0, kEnough);
    move((area_->width() - width()) / 2, qRound(way_ / 2) - kSide + kShadow);
    setVisible(way_ > 0);
    raise();
    update();
}

void PullToRefresh::let_go() {
    wheel_rests_.stop();
    if (refreshing_ || way_ == 0) return;
    const bool enough = way_ >= kEnough;
    way_ = 0;
    setVisible(enough);
    if (!enough) return;
    scrolled_.restart();
    refreshing_ = true;
    wheel_.turn(true);
    Q_EMIT pulled();
}

void PullToRefresh::end() {
    if (!refreshing_) return;
    refreshing_ = false;
    wheel_.turn(false);
    hide();
}

void PullToRefresh::paintEvent(QPaintEvent*) {
    const AppPalette& look = app_palette();
    const QRectF circle = QRectF(rect()).adjusted(kShadow, kShadow, -kShadow, -kShadow);
    QPainter painter(this);
    draw_shadow(painter, circle, kSide / 2.0, kCardShadow);
    draw_box(painter, circle, kSide / 2.0, look.surface, look.separator);
    const QRectF inside = circle.adjusted(10, 10, -10, -10);
    if (refreshing_) {
        wheel_.draw(painter, inside, look.accent);
    } else {
        draw_icon(painter, inside, "arrow-clockwise", 16, faded(look.accent, way_ / kEnough));
    }
}

}  // namespace quillomar::app
