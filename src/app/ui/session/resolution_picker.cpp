#include "app/ui/session/resolution_picker.h"

#include <QPainter>
#include <cmath>

#include "app/core/common/coroutine.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/popover.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/session/session_menu_row.h"
#include "app/ui/session/toolbar_button.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kResolution{u"Resolution", u"分辨率", u"解析度"};
constexpr Text kFixed{u"Fixed by host", u"由远程主机固定", u"由遠端主機固定"};
constexpr Text kSwitching{u"Switching…", u"正在切换…", u"正在切換…"};
constexpr Text kRestore{u"Restore original · %1", u"恢复原始分辨率 · %1", u"還原原始解析度 · %1"};
constexpr Text kRefused{u"Host kept its mode", u"远程主机未切换", u"遠端主機未切換"};
constexpr Text kRefusedWhy{
    u"The host refused that resolution — its display has no matching mode. The picture is unchanged.",
    u"远程主机拒绝了该分辨率：其显示器没有匹配的模式。画面保持不变。",
    u"遠端主機拒絕了該解析度：其顯示器沒有相符的模式。畫面維持不變。"};
constexpr Text kUnconfirmed{u"Not confirmed", u"尚未确认", u"尚未確認"};
constexpr Text kUnconfirmedWhy{
    u"The host has not confirmed this switch yet. The picker shows the mode it last reported; if the switch lands later, this updates by itself.",
    u"远程主机尚未确认此次切换。这里显示的是它上次报告的模式；如果稍后切换成功，会自动更新。",
    u"遠端主機尚未確認此次切換。這裡顯示的是它上次回報的模式；如果稍後切換成功，會自動更新。"};

constexpr QColor kAmber{0xFF, 0xB3, 0x40};

/// A line between rows of the menu.
class MenuLine : public QWidget {
 public:
    MenuLine() { setFixedHeight(1); }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(QRectF(0, 0, width(), hairline(painter)), kMediaEdge);
    }
};

}  // namespace

/// The button that shows the current mode and opens the menu.
class ResolutionPicker::ModeButton : public ClickableWidget {
 public:
    ModeButton() : ClickableWidget("resolution-picker", {}, kControlRadius) {
        set_tooltip(this, kResolution);
    }

    void set_max_width(int max_width) {
        max_width_ = max_width;
        updateGeometry();
    }
    QSize sizeHint() const override {
        const double label = text_width(text(), kSmall);
        return {std::min(max_width_, static_cast<int>(std::ceil(2 * kEdge + label + kGap + kArrow)) + 1), 24};
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setOpacity(isEnabled() ? 1 : 0.45);
        draw_box(painter, rect(), kControlRadius, QColor(255, 255, 255, 0x17 + qRound(0x14 * hover())));
        const int arrow = width() - kEdge - kArrow;
        draw_text(painter, QRectF(kEdge, 0, arrow - kGap - kEdge + 1, height()), text(), kSmall,
                  kMediaForeground);
        draw_icon(painter, QRectF(arrow, 0, kArrow, height()), "chevron-down", kArrow, kMediaDimForeground);
    }

 private:
    static constexpr int kEdge = 9, kGap = 6, kArrow = 10;
    int max_width_ = 340;
};

/// Shows that the last request to change the resolution was refused or hasn't been confirmed.
class ResolutionPicker::Badge : public QWidget {
 public:
    Badge() { setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed); }

    void show_outcome(ResolutionOutcome outcome) {
        const bool refused = outcome == ResolutionOutcome::Refused;
        setObjectName(refused ? "resolution-refused" : "resolution-unconfirmed");
        text_ = refused ? kRefused : kUnconfirmed;
        set_tooltip(this, refused ? kRefusedWhy : kUnconfirmedWhy);
        setAccessibleName(text_.to_string());
        setVisible(outcome != ResolutionOutcome::None);
        updateGeometry();
        update();
    }
    QSize sizeHint() const override {
        return {static_cast<int>(std::ceil(kSign + kGap + text_width(text_.to_string(), kCaption))) + 1, 24};
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_icon(painter, QRectF(0, 0, kSign, height()), "exclamation-triangle", kSign, kAmber);
        draw_text(painter, QRectF(kSign + kGap, 0, width() - kSign - kGap, height()), text_.to_string(),
                  kCaption, kAmber);
    }

 private:
    static constexpr int kSign = 14, kGap = 3;
    LocalizedText text_;
};

ResolutionPicker::ResolutionPicker(RemoteSession& session)
    : session_(session), mode_button_(new ModeButton), badge_(new Badge) {
    setLayout(row({mode_button_, 6, badge_, kStretch}));
    connect(mode_button_, &ModeButton::clicked, this, &ResolutionPicker::open);
    connect(&session.display_resolution, &DisplayResolutionRequestTracker::changed, this,
            &ResolutionPicker::refresh);
    refresh();
}

void ResolutionPicker::set_compact(bool compact) { mode_button_->set_max_width(compact ? 240 : 340); }

void ResolutionPicker::refresh() {
    const auto& report = session_.display_resolution.supported_resolutions();
    offers_ = report ? build_resolution_offers(*report) : std::vector<ResolutionOffer>();
    const auto current = report ? current_display_mode(*report) : std::nullopt;
    const bool switching = session_.display_resolution.is_switching();
    mode_button_->set_text(offers_.empty() ? kFixed
                           : switching     ? kSwitching
                           : !current      ? kResolution
                                           : current_mode_label(*current, offers_));
    mode_button_->setEnabled(!offers_.empty() && !switching);
    badge_->show_outcome(session_.display_resolution.outcome());
}

QFuture<void> ResolutionPicker::open() {
    constexpr int kWidth = 360;
    constexpr int kOriginal = -1;
    const auto& report = *session_.display_resolution.supported_resolutions();
    const auto current = current_display_mode(report);
    const std::vector<ResolutionOffer> offers = offers_;
    std::vector<LayoutItem> rows;
    const auto add_row = [&](const QString& name, LocalizedText text, bool is_current, int choice) {
        auto* const row =
            new SessionMenuRow(name, is_current ? "check2" : nullptr, std::move(text), is_current);
        connect(row, &SessionMenuRow::clicked, row, [row, choice] { close_overlay(row, choice); });
        rows.emplace_back(row);
    };
    if (can_restore_original(report)) {
        const QString original = format_resolution(report.original_width, report.original_height);
        add_row("resolution-original", {kRestore, {original}}, false, kOriginal);
        rows.insert(rows.end(), {4, new MenuLine, 4});
    }
    for (int i = 0; i < std::ssize(offers); ++i) {
        const ResolutionOffer& offer = offers[static_cast<std::size_t>(i)];
        const QString name =
            QString("resolution-choice-%1:%2x%3:%4")
                .arg(offer.choice.display_index)
                .arg(offer.choice.width)
                .arg(offer.choice.height)
                .arg(offer.choice.variant == ResolutionVariant::Hidpi ? "hidpi" : "oneToOne");
        add_row(name, offer_label(offer), current && is_current_mode(offer, *current), i);
    }
    QWidget* const menu = make_widget(column(rows, QMargins(5, 5, 5, 5)));
    const QVariant chosen = co_await show_popover(mode_button_, kWidth, menu, PopoverBackground::Media);
    if (!chosen.isValid()) co_return;
    std::optional<ResolutionChoice> choice;
    if (chosen.toInt() != kOriginal) choice = offers[static_cast<std::size_t>(chosen.toInt())].choice;
    session_.display_resolution.request_display_resolution(choice);
}

}  // namespace quillomar::app
