#include "app/ui/home/pull_to_refresh.h"

#include <QMouseEvent>
#include <QScrollBar>

#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr double kReloadDistance = 80;  // pixels after which the page is reloaded
constexpr double kPixelsPerNotch = 40;  // per notch of the mouse wheel
constexpr int kNotch = 120;             // angle of a notch, in Qt's unit
constexpr std::chrono::milliseconds kWheelIdleTime{300};
constexpr int kSide = 36;
constexpr int kShadow = 6;

}  // namespace

PullToRefresh::PullToRefresh(QAbstractScrollArea* area) : QWidget(area), area_(area), spinner_(this) {
    setObjectName("pull-to-refresh");
    setAttribute(Qt::WA_TransparentForMouseEvents);
    resize(kSide + 2 * kShadow, kSide + 2 * kShadow);
    hide();
    scrolled_.start();
    wheel_idle_timer_.setSingleShot(true);
    wheel_idle_timer_.setInterval(kWheelIdleTime);
    connect(&wheel_idle_timer_, &QTimer::timeout, this, &PullToRefresh::release);
    connect(area->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { scrolled_.restart(); });
    area->viewport()->installEventFilter(this);
}

bool PullToRefresh::eventFilter(QObject* watched, QEvent* event) {
    const auto at_top = [this] { return area_->verticalScrollBar()->value() == 0; };
    switch (event->type()) {
        case QEvent::Wheel:
            if (!at_top() || !handle_wheel(static_cast<QWheelEvent*>(event)->angleDelta().y())) break;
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
            release();
            break;
        default: break;
    }
    return QWidget::eventFilter(watched, event);
}

bool PullToRefresh::handle_wheel(int angle) {
    if (angle <= 0) return false;
    if (refreshing_ || (distance_ == 0 && !scrolled_.hasExpired(kWheelIdleTime.count()))) {
        scrolled_.restart();
        return true;
    }
    pull(distance_ + kPixelsPerNotch * angle / kNotch);
    wheel_idle_timer_.start();
    if (distance_ >= kReloadDistance) release();
    return true;
}

void PullToRefresh::pull(double distance) {
    if (refreshing_) return;
    distance_ = std::clamp(distance, 0.0, kReloadDistance);
    move((area_->width() - width()) / 2, qRound(distance_ / 2) - kSide + kShadow);
    setVisible(distance_ > 0);
    raise();
    update();
}

void PullToRefresh::release() {
    wheel_idle_timer_.stop();
    if (refreshing_ || distance_ == 0) return;
    const bool enough = distance_ >= kReloadDistance;
    distance_ = 0;
    setVisible(enough);
    if (!enough) return;
    scrolled_.restart();
    refreshing_ = true;
    spinner_.set_spinning(true);
    Q_EMIT pulled();
}

void PullToRefresh::end() {
    if (!refreshing_) return;
    refreshing_ = false;
    spinner_.set_spinning(false);
    hide();
}

void PullToRefresh::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    const QRectF circle = QRectF(rect()).adjusted(kShadow, kShadow, -kShadow, -kShadow);
    QPainter painter(this);
    draw_shadow(painter, circle, kSide / 2.0, kCardShadow);
    draw_box(painter, circle, kSide / 2.0, theme.surface, theme.separator);
    const QRectF inside = circle.adjusted(10, 10, -10, -10);
    if (refreshing_) {
        spinner_.draw(painter, inside, theme.accent);
    } else {
        draw_icon(painter, inside, "arrow-clockwise", 16, faded(theme.accent, distance_ / kReloadDistance));
    }
}

}  // namespace quillomar::app
