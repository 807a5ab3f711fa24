#include "app/ui/controls/notice_bar.h"

#include <QEvent>
#include <QPainter>

#include "app/ui/controls/clickable_widget.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr int kMaxWidth = 720;
constexpr int kWindowEdge = 24;
constexpr int kAboveBottom = 48;  // above the status strip

class Action : public ClickableWidget {
 public:
    explicit Action(LocalizedText text) : ClickableWidget("notice-action", std::move(text)) {}
    QSize sizeHint() const override { return {qRound(text_width(text(), kStrong)) + 17, 22}; }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kControlRadius, QColor(255, 255, 255, qRound(0x14 * hover())));
        draw_text(painter, rect(), text(), kStrong, QColor(0x6F, 0xCF, 0xDB), Qt::AlignHCenter);
    }
};

}  // namespace

/// The bar's shadow. It is a separate widget, so that controls below it can still be clicked.
class NoticeBar::ShadowWidget : public QWidget {
 public:
    explicit ShadowWidget(QWidget* window) : QWidget(window) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    void place_below(NoticeBar* bar) {
        constexpr int kReach = 46;  // how far the shadow extends below the bar
        setGeometry(bar->geometry().adjusted(-kReach, -kReach, kReach, kReach));
        bar_ = bar->geometry().translated(-pos());
        show();
        stackUnder(bar);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_shadow(painter, bar_, kCardRadius, kPopoverShadow);
    }

 private:
    QRectF bar_;
};

NoticeBar::NoticeBar(QWidget* window, LocalizedText text, LocalizedText action)
    : QWidget(window), shadow_(new ShadowWidget(window)) {
    setObjectName("notice");
    QHBoxLayout* const content = row(
        {stretched(new Label("notice-text", std::move(text), kBody, QColor(Qt::white)))}, {16, 10, 16, 10});
    if (!action.empty()) {
        auto* const button = new Action(std::move(action));
        connect(button, &QAbstractButton::clicked, this, &NoticeBar::pressed);
        add(*content, {12, button});
    }
    setLayout(content);
    window->installEventFilter(this);
    place();
    show();
}

NoticeBar::~NoticeBar() { delete shadow_; }

void NoticeBar::place() {
    const QSize window = parentWidget()->size();
    const int width = std::min({sizeHint().width(), kMaxWidth, window.width() - 2 * kWindowEdge});
    const int height = heightForWidth(width);
    setGeometry((window.width() - width) / 2, window.height() - kAboveBottom - height, width, height);
    raise();
    static_cast<ShadowWidget*>(shadow_.get())->place_below(this);
}

bool NoticeBar::event(QEvent* event) {
    if (event->type() == QEvent::LayoutRequest) place();  // the text has changed
    return QWidget::event(event);
}

bool NoticeBar::eventFilter(QObject* watched, QEvent* event) {
    if (watched == parent() && event->type() == QEvent::Resize) place();
    return false;
}

void NoticeBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_box(painter, rect(), kCardRadius, kOverlayFill, kOverlayEdge);
}

}  // namespace quillomar::app
