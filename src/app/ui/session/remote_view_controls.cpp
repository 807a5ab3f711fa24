#include "app/ui/session/remote_view_controls.h"

#include <QAbstractButton>
#include <QLayout>
#include <QMouseEvent>
#include <QPainter>

#include "app/ui/controls/layout.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kShowToolbar{u"Show toolbar", u"显示工具栏", u"顯示工具列"};
constexpr Text kShowToolbarTip{u"Show toolbar (Ctrl+Alt+Home)", u"显示工具栏（Ctrl+Alt+Home）",
                               u"顯示工具列（Ctrl+Alt+Home）"};
constexpr Text kHideToolbar{u"Hide toolbar", u"隐藏工具栏", u"隱藏工具列"};

constexpr int kTop = 12;  // distance from the top of the area
constexpr int kRim = 12;  // space on both sides of a surface's content
constexpr int kMargin = RemoteViewControls::kToolbarMargin - kRim;
constexpr int kMaxPanelWidth = 560;
constexpr double kRadius = 14;
constexpr double kSnapBackDistance = 44;  // controls that were dragged less far return to their place
constexpr Shadow kShadow{8, 24, QColor(0, 0, 0, 90)};

/// The button that opens or closes the toolbar.
class RoundButton : public ClickableWidget {
 public:
    RoundButton(const char* name, const char* icon, LocalizedText text, QSize size)
        : ClickableWidget(name, std::move(text), size.height() / 2.0), icon_(icon) {
        setFixedSize(size);
        set_tooltip(this);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), height() / 2.0, faded(kMediaFill, 0.85), kMediaEdge);
        draw_box(painter, rect(), height() / 2.0, faded(Qt::white, 0.08 * hover() + 0.06 * press()));
        draw_icon(painter, rect(), icon_, 14, kMediaForeground);
    }

 private:
    const char* const icon_;
};

class GrabBar : public QWidget {
 public:
    GrabBar() {
        setFixedSize(40, 4);
        setCursor(Qt::OpenHandCursor);
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), height() / 2.0, QColor(0x98, 0x98, 0x9D, 0xD0));
    }
};

/// An opaque background. Qt doesn't paint the content again for each video frame, because the video behind it
/// is invisible.
class OpaqueBackground : public QWidget {
 public:
    explicit OpaqueBackground(QWidget* content) {
        setAttribute(Qt::WA_OpaquePaintEvent);
        setLayout(row({stretched(content)}));
    }

 protected:
    void paintEvent(QPaintEvent* event) override { QPainter(this).fillRect(event->rect(), kMediaFill); }
};

}  // namespace

/// A rounded dark box. Only its rim is painted again for each video frame.
class RemoteViewControls::Surface : public QWidget {
 public:
    explicit Surface(QWidget* content) {
        setLayout(row({stretched(new OpaqueBackground(content))}, {kRim, 1, kRim, 1}));
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), kRadius, kMediaFill, kMediaEdge);
    }
};

/// The shadows of the surfaces. This is a separate widget, so that the pointer still reaches the video below
/// them.
class RemoteViewControls::ShadowWidget : public QWidget {
 public:
    explicit ShadowWidget(QWidget* parent) : QWidget(parent) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    void place_below(QWidget* controls, const std::vector<QRect>& boxes) {
        constexpr int kReach = 44;
        setGeometry(controls->geometry().adjusted(-kReach, -kReach, kReach, kReach));
        boxes_.clear();
        for (const QRect& box : boxes) boxes_.push_back(box.translated(kReach, kReach));
        setVisible(!boxes.empty());
        stackUnder(controls);
        update();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        for (const QRect& box : boxes_) draw_shadow(painter, box, kRadius, kShadow);
    }

 private:
    std::vector<QRect> boxes_;
};

RemoteViewControls::RemoteViewControls(QWidget* parent, QWidget* toolbar, QWidget* panel, QWidget* switcher)
    : QWidget(parent),
      handle_(new RoundButton("toolbar-show", "grip-horizontal", kShowToolbar, {76, 26})),
      grab_bar_(new GrabBar),
      toolbar_(new Surface(toolbar)),
      panel_(new Surface(panel)),
      hide_(new RoundButton("toolbar-hide", "chevron-up", kHideToolbar, {56, 22})),
      switcher_(switcher),
      body_(make_widget(column({centred(handle_), centred(grab_bar_), 4, centred(toolbar_), 8,
                                centred(panel_), 6, centred(hide_), 14, centred(switcher_)}))),
      shadow_(new ShadowWidget(parent)),
      x_(this, 160, QEasingCurve::OutCubic),
      y_(this, 160, QEasingCurve::OutCubic) {
    setObjectName("remote-view-controls");
    panel_->setMaximumWidth(kMaxPanelWidth);
    panel_->hide();
    set_tooltip(handle_, kShowToolbarTip);
    setLayout(column({body_}));
    body_->installEventFilter(this);
    auto_hide_.setSingleShot(true);
    connect(&auto_hide_, &QTimer::timeout, this, [this] {
        if (contains_focus()) return schedule_toolbar_auto_hide();
        expand(false);
    });
    connect(static_cast<RoundButton*>(handle_), &RoundButton::clicked, this,
            &RemoteViewControls::show_toolbar);
    connect(static_cast<RoundButton*>(hide_), &RoundButton::clicked, this, &RemoteViewControls::hide_toolbar);
    for (const AnimatedValue* const coordinate : {&x_, &y_})
        connect(coordinate, &QVariantAnimation::valueChanged, this, &RemoteViewControls::place);
    expand(false);
}

void RemoteViewControls::set_area(const QRect& area) {
    area_ = area;
    drag_to({x_, y_});  // the area may have become smaller
}

void RemoteViewControls::set_panels(bool panel_shown, bool other_shown) {
    panel_->setVisible(panel_shown);
    const bool kept_before = std::exchange(keep_visible_, panel_shown || other_shown);
    if (kept_before == keep_visible_) return;
    expand(expanded_ || keep_visible_);
    schedule_toolbar_auto_hide();
}

void RemoteViewControls::set_switcher_offered(bool offered) {
    if (std::exchange(switcher_offered_, offered) != offered) expand(expanded_);
}

void RemoteViewControls::show_toolbar() {
    if (!expanded_) expand(true);
    schedule_toolbar_auto_hide();
}

void RemoteViewControls::hide_toolbar() {
    auto_hide_.stop();
    hovered_ = false;
    if (contains_focus()) parentWidget()->setFocus();  // the video gets the keys again
    expand(false);
}

void RemoteViewControls::focus_toolbar() {
    show_toolbar();
    for (QAbstractButton* const button : toolbar_->findChildren<QAbstractButton*>()) {
        if (!button->isVisible() || !button->isEnabled()) continue;
        return button->setFocus(Qt::TabFocusReason);
    }
}

void RemoteViewControls::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_Escape) return QWidget::keyPressEvent(event);
    Q_EMIT left();
    hide_toolbar();
}

/// Returns true if the user controls the toolbar with the keyboard. Clicks never move the focus here.
bool RemoteViewControls::contains_focus() const { return isAncestorOf(window()->focusWidget()); }

void RemoteViewControls::schedule_toolbar_auto_hide() {
    auto_hide_.stop();
    if (expanded_ && !keep_visible_ && !hovered_ && !dragged_from_) auto_hide_.start(auto_hide_delay);
}

void RemoteViewControls::expand(bool expanded) {
    expanded_ = expanded;
    handle_->setVisible(!expanded);
    grab_bar_->setVisible(expanded);
    toolbar_->setVisible(expanded);
    hide_->setVisible(expanded && !keep_visible_);
    switcher_->setVisible(expanded && switcher_offered_);
    place();
}

/// Places the controls. The mask lets the pointer reach the video between them.
void RemoteViewControls::place() {
    const int width = std::min(sizeHint().width(), area_.width() - 2 * kMargin);
    if (width <= 0) return;
    const int height =
        layout()->hasHeightForWidth() ? layout()->totalHeightForWidth(width) : sizeHint().height();
    setGeometry(area_.left() + (area_.width() - width) / 2 + qRound(x_), area_.top() + kTop + qRound(y_),
                width, height);
    QRegion parts;
    std::vector<QRect> surfaces;
    for (const QWidget* const part : {handle_, grab_bar_, static_cast<QWidget*>(toolbar_),
                                      static_cast<QWidget*>(panel_), hide_, switcher_}) {
        if (part->isHidden()) continue;
        const QRect place(part->mapTo(this, QPoint()), part->size());
        parts += place;
        if (part == toolbar_ || part == panel_) surfaces.push_back(place);
    }
    setMask(parts);
    shadow_->place_below(this, surfaces);
}

bool RemoteViewControls::event(QEvent* event) {
    const bool result = QWidget::event(event);
    // A control has changed its size, possibly while it was hidden.
    if (event->type() == QEvent::LayoutRequest || event->type() == QEvent::Show) place();
    return result;
}

bool RemoteViewControls::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Enter) {
        hovered_ = true;
        show_toolbar();
    } else if (event->type() == QEvent::Leave) {
        hovered_ = false;
        schedule_toolbar_auto_hide();
    }
    return false;
}

void RemoteViewControls::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    dragged_from_ = event->globalPosition() - QPointF(x_, y_);
    show_toolbar();
}

void RemoteViewControls::mouseMoveEvent(QMouseEvent* event) {
    if (dragged_from_) drag_to(event->globalPosition() - *dragged_from_);
}

void RemoteViewControls::drag_to(QPointF offset) {
    constexpr int kStaysInside = 56, kStaysAbove = 140;
    const double max_offset = std::max(0, area_.width() / 2 - kStaysInside);
    x_.jump_to(std::clamp(offset.x(), -max_offset, max_offset));
    y_.jump_to(std::clamp(offset.y(), 0.0, static_cast<double>(std::max(0, area_.height() - kStaysAbove))));
    place();
}

void RemoteViewControls::mouseReleaseEvent(QMouseEvent*) {
    dragged_from_.reset();
    if (std::hypot(x_, y_) < kSnapBackDistance) {
        x_.animate_to(0);
        y_.animate_to(0);
        place();
    }
    schedule_toolbar_auto_hide();
}

}  // namespace quillomar::app
