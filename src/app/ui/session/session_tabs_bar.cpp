#include "app/ui/session/session_tabs_bar.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <cmath>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/horizontal_scroll_area.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/controls/window_class.h"
#include "app/ui/session/link_state_views.h"
#include "app/ui/session/session_thumbnail.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kClose{u"Close %1", u"关闭 %1", u"關閉 %1"};

constexpr int kSpacing = 6;

class CloseButton : public ClickableWidget {
 public:
    CloseButton(std::int64_t tab, const QString& label)
        : ClickableWidget("", {kClose, {label}}, kInnerRadius, 0) {
        setObjectName(QString("session-close-%1").arg(tab));
        setFixedSize(20, 20);
        set_tooltip(this);
    }
    void set_muted(bool muted) {
        if (std::exchange(muted_, muted) != muted) update();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& theme = app_palette();
        QPainter painter(this);
        painter.setOpacity(isEnabled() ? 1 : 0.4);
        draw_box(painter, rect(), kInnerRadius, faded(theme.label_quaternary, hover()));
        draw_icon(painter, rect(), "x-lg", 10, muted_ ? theme.label_tertiary : theme.label_secondary);
    }

 private:
    bool muted_ = true;
};

}  // namespace

/// A single tab.
class SessionTabsBar::Chip : public ClickableWidget {
 public:
    Chip(App& app, const SessionTab& tab, Chips& chips);

    std::int64_t tab() const { return tab_; }
    void refresh(bool active, bool closing, bool compact);
    QSize sizeHint() const override;

 protected:
    bool event(QEvent* event) override;
    void nextCheckState() override {}
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

 private:
    static constexpr int kEdge = 6, kDot = 6, kGap = 7;

    const TextStyle& type() const { return active_ ? kStrong : kBody; }
    QWidget* picture() const { return compact_ ? logo_ : thumbnail_; }
    int label_left() const { return kEdge + picture()->width() + kGap + kDot + kGap; }

    const std::int64_t tab_;
    const RemoteSession& session_;
    Chips& chips_;
    QWidget *const thumbnail_, *const logo_;
    CloseButton* const close_;
    bool active_ = false;
    bool compact_ = false;
    int pressed_at_ = 0;
    bool dragged_ = false;
};

/// All tabs. A dragged tab follows the pointer, and the others leave space where it would be dropped.
class SessionTabsBar::Chips : public QWidget {
 public:
    Chips(App& app, SessionTabsBar& bar) : app_(app), bar_(bar) {
        setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        connect(&app.sessions, &SessionRegistry::changed, this, &Chips::refresh);
        refresh();
    }

    void refresh() {
        const auto& tabs = app_.sessions.tabs();
        std::vector<Chip*> chips;
        for (const SessionTab& tab : tabs) {
            const auto shown = std::ranges::find(chips_, tab.id, &Chip::tab);
            chips.push_back(shown == chips_.end() ? add(tab) : *shown);
        }
        for (Chip* const chip : chips_) {
            if (std::ranges::find(chips, chip) != chips.end()) continue;
            chip->hide();
            chip->deleteLater();
            if (chip == dragged_) dragged_ = nullptr;
        }
        chips_ = std::move(chips);
        for (std::size_t i = 0; i < tabs.size(); ++i)
            chips_[i]->refresh(static_cast<int>(i) == app_.sessions.active_index(),
                               app_.sessions.is_closing(tabs[i].id), compact_);
        place();
    }
    void set_compact(bool compact) {
        if (std::exchange(compact_, compact) != compact) refresh();
    }

    /// Returns nullptr if there is no active tab.
    QWidget* active() const {
        const int active = app_.sessions.active_index();
        return active < 0 ? nullptr : chips_[static_cast<std::size_t>(active)];
    }

    void drag(Chip* chip, int left) {
        dragged_ = chip;
        chip->raise();
        chip->move(std::clamp(left, 0, width() - chip->width()), 0);
        place();
    }
    void drop() {
        if (!dragged_) return;  // it has been closed in the meantime
        const auto from = std::ranges::find(chips_, dragged_) - chips_.begin();
        const int to = drop_index();
        dragged_ = nullptr;
        app_.sessions.reorder_session_tabs(static_cast<int>(from), to);
        place();
    }

    QSize sizeHint() const override {
        int width = 0;
        for (const Chip* const chip : chips_) width += chip->sizeHint().width() + kSpacing;
        return {std::max(0, width - kSpacing), chips_.empty() ? 0 : chips_.front()->sizeHint().height()};
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        const QWidget* const chip = active();
        if (!chip) return;
        QPainter painter(this);
        draw_shadow(painter, chip->geometry(), kCardRadius, kCardShadow);
    }

 private:
    Chip* add(const SessionTab& tab) {
        auto* const chip = new Chip(app_, tab, *this);
        chip->setParent(this);
        chip->show();
        connect(chip, &Chip::clicked, this, [this, id = tab.id] {
            const auto& tabs = app_.sessions.tabs();
            const auto at = std::ranges::find(tabs, id, &SessionTab::id);
            app_.sessions.select_session_index(static_cast<int>(at - tabs.begin()));
        });
        return chip;
    }

    /// Returns the position at which the dragged tab would be dropped: after all tabs whose middle is left of
    /// its own.
    int drop_index() const {
        const int middle = dragged_->geometry().center().x();
        int left = 0, place = 0;
        for (const Chip* const chip : chips_) {
            if (chip == dragged_) continue;
            const int width = chip->sizeHint().width();
            if (left + width / 2 < middle) ++place;
            left += width + kSpacing;
        }
        return place;
    }

    void place() {
        std::vector<Chip*> order = chips_;
        if (dragged_) {
            std::erase(order, dragged_);
            order.insert(order.begin() + drop_index(), dragged_);
        }
        int left = 0;
        for (Chip* const chip : order) {
            const QSize size = chip->sizeHint();
            if (chip == dragged_) {
                chip->resize(size);
            } else {
                chip->setGeometry({{left, 0}, size});
            }
            left += size.width() + kSpacing;
        }
        updateGeometry();
    }

    App& app_;
    SessionTabsBar& bar_;
    std::vector<Chip*> chips_;  // in the same order as in the registry
    Chip* dragged_ = nullptr;
    bool compact_ = false;

    friend class Chip;
};

SessionTabsBar::Chip::Chip(App& app, const SessionTab& tab, Chips& chips)
    : ClickableWidget("", LocalizedText(tab.label), kCardRadius),
      tab_(tab.id),
      session_(app.remote_sessions.of(tab.id)),
      chips_(chips),
      thumbnail_(new SessionThumbnail(app.sessions, tab.id, 32)),
      logo_(new PlatformLogo(device_os_from_platform(tab.platform), 14, &AppPalette::label_secondary)),
      close_(new CloseButton(tab.id, tab.label)) {
    setObjectName(QString("session-tab-%1").arg(tab.id));
    setCheckable(true);  // so that screen readers report which tab is active
    for (QWidget* const part : {thumbnail_, logo_, static_cast<QWidget*>(close_)}) part->setParent(this);
    logo_->setAttribute(Qt::WA_TransparentForMouseEvents);
    connect(close_, &CloseButton::clicked, this, [this] { Q_EMIT chips_.bar_.close_pressed(tab_); });
    connect(&session_, &RemoteSession::changed, this, qOverload<>(&QWidget::update));
}

void SessionTabsBar::Chip::refresh(bool active, bool closing, bool compact) {
    active_ = active;
    setChecked(active);
    compact_ = compact;
    thumbnail_->setVisible(!compact);
    logo_->setVisible(compact);
    close_->setEnabled(!closing);
    close_->set_muted(!active && !hovered());
    update();
}

QSize SessionTabsBar::Chip::sizeHint() const {
    const int preferred_width = label_left() + static_cast<int>(std::ceil(text_width(text(), kStrong))) +
                                kGap + close_->width() + kEdge;
    return compact_ ? QSize(std::clamp(preferred_width, 96, 168), 32)
                    : QSize(std::clamp(preferred_width, 132, 220), 42);
}

void SessionTabsBar::Chip::resizeEvent(QResizeEvent*) {
    for (QWidget* const part : {thumbnail_, logo_}) part->move(kEdge, (height() - part->height()) / 2);
    close_->move(width() - kEdge - close_->width(), (height() - close_->height()) / 2);
}

bool SessionTabsBar::Chip::event(QEvent* event) {
    const bool result = ClickableWidget::event(event);
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave)
        close_->set_muted(!active_ && !hovered());
    return result;
}

void SessionTabsBar::Chip::mousePressEvent(QMouseEvent* event) {
    pressed_at_ = event->pos().x();
    ClickableWidget::mousePressEvent(event);
}

void SessionTabsBar::Chip::mouseMoveEvent(QMouseEvent* event) {
    const int distance = event->pos().x() - pressed_at_;
    if (isDown() && std::abs(distance) >= QApplication::startDragDistance()) {
        setDown(false);  // so that the tab isn't selected
        dragged_ = true;
    }
    if (!dragged_) return ClickableWidget::mouseMoveEvent(event);
    chips_.drag(this, mapToParent(event->pos()).x() - pressed_at_);
}

void SessionTabsBar::Chip::mouseReleaseEvent(QMouseEvent* event) {
    ClickableWidget::mouseReleaseEvent(event);
    if (std::exchange(dragged_, false)) chips_.drop();
}

void SessionTabsBar::Chip::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    if (active_) {
        draw_box(painter, rect(), kCardRadius, theme.control_fill, theme.separator);
    } else {
        draw_box(painter, rect(), kCardRadius, faded(theme.hover_fill, hover()));
    }
    const double dot = label_left() - kGap - kDot;
    draw_status_dot(painter, {dot, (height() - kDot) / 2.0, kDot, kDot},
                    status_dot_style(link_state_kind(session_.link.state())));
    const double left = label_left();
    draw_text(painter, QRectF(left, 0, close_->x() - kGap / 2.0 - left, height()), text(), type(),
              active_ ? theme.label_primary : theme.label_secondary);
}

SessionTabsBar::SessionTabsBar(App& app)
    : sessions_(app.sessions),
      home_(new MacButton("sessions-home", kHome, MacButtonVariant::Plain, MacButtonSize::Small, "house")),
      home_icon_(new IconButton("sessions-home", "house", kHome)),
      chips_(new Chips(app, *this)) {
    setObjectName("session-tabs-bar");
    setFocusPolicy(Qt::ClickFocus);
    for (QAbstractButton* const home : {home_, home_icon_})
        connect(home, &QAbstractButton::clicked, this, &SessionTabsBar::home_pressed);
    auto* const line = new Divider(Qt::Vertical);
    line->setFixedHeight(20);
    auto* const strip = new HorizontalScrollArea(chips_);
    setLayout(row({home_, home_icon_, 8, line, 8, stretched(strip)}, {10, 0, 10, 0}));
    const auto show_active = [this, strip] { strip->keep_visible(chips_->active()); };
    connect(&sessions_, &SessionRegistry::changed, strip, show_active);
    show_active();
}

void SessionTabsBar::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    if (key < Qt::Key_1 || key > Qt::Key_9) return QWidget::keyPressEvent(event);
    sessions_.select_session_index(key - Qt::Key_1);
}

void SessionTabsBar::resizeEvent(QResizeEvent*) {
    const bool compact = is_phone_width(this);
    setFixedHeight(compact ? 44 : 56);
    home_->setVisible(!compact);
    home_icon_->setVisible(compact);
    chips_->set_compact(compact);
}

void SessionTabsBar::paintEvent(QPaintEvent*) {
    const AppPalette& theme = app_palette();
    QPainter painter(this);
    painter.fillRect(rect(), theme.window_background);
    const double line = hairline(painter);
    painter.fillRect(QRectF(0, height() - line, width(), line), theme.separator);
}

}  // namespace quillomar::app
