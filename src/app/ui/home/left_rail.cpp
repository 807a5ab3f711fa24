#include "app/ui/home/left_rail.h"

#include "app/core/account/account_dialogs.h"
#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/tooltip.h"
#include "app/ui/theme/drawing.h"
#include "app/ui/theme/glyphs.h"

namespace quillomar::app {
namespace {

constexpr Text kSessions{u"Sessions", u"会话", u"工作階段"};
constexpr Text kDevices{u"Devices · Not enabled", u"设备 · 未启用", u"裝置 · 未啟用"};
constexpr Text kTrustCenter{u"Trust Center", u"信任中心", u"信任中心"};

constexpr int kGap = 6;

/// Shows a number over the corner of an icon.
class Badge : public QWidget {
 public:
    explicit Badge(QWidget* entry) : QWidget(entry) {
        setObjectName("sessions-count-badge");
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }
    void set_count(std::size_t count) {
        constexpr int kHeight = 16;
        constexpr int kEdge = 4;
        text_ = QString::number(count);
        const int width = std::max(kHeight, qCeil(text_width(text_, kType)) + 2 * kEdge);
        // Upper right corner of the icon.
        const QPoint corner = parentWidget()->rect().center() + QPoint(9, -9);
        setGeometry(corner.x() - kOverlap, corner.y() - kHeight + kOverlap + 3, width, kHeight);
        setVisible(count > 0);
        update();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        draw_box(painter, rect(), height() / 2.0, app_palette().accent);
        draw_text(painter, rect(), text_, kType, Qt::white, Qt::AlignHCenter);
    }

 private:
    static constexpr TextStyle kType{9, 700};
    static constexpr int kOverlap = 3;

    QString text_;
};

class Entry : public ClickableWidget {
 public:
    Entry(const char* name, const char* icon, LocalizedText text, bool selected = false)
        : ClickableWidget(name, std::move(text), kCardRadius), icon_(icon), selected_(selected) {
        setFixedSize(44, 40);
        set_tooltip(this);
        if (!selected) return;
        setFocusPolicy(Qt::NoFocus);
        unsetCursor();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        const AppPalette& theme = app_palette();
        QPainter painter(this);
        painter.setOpacity(isEnabled() ? 1 : 0.45);
        draw_box(painter, rect(), kCardRadius,
                 selected_ ? faded(theme.accent, 0.14) : faded(theme.hover_fill, hover()));
        draw_icon(painter, rect(), icon_, 18, selected_ ? theme.accent : theme.label_secondary);
    }

 private:
    const char* const icon_;
    const bool selected_;
};

/// Shows whether a user is signed in, and who it is.
class AccountPill : public ClickableWidget {
 public:
    explicit AccountPill(const AccountSessionManager& account)
        : ClickableWidget("account-pill", {}, kCardRadius), account_(account) {
        setFixedSize(34, 34);
        set_tooltip(this);
        connect(&account, &AccountSessionManager::changed, this, &AccountPill::refresh);
        refresh();
    }

 protected:
    void paintEvent(QPaintEvent*) override {
        constexpr int kDot = 8;
        const AppPalette& theme = app_palette();
        QPainter painter(this);
        draw_box(painter, rect(), kCardRadius, theme.control_fill, theme.separator);
        draw_box(painter, rect(), kCardRadius, faded(theme.hover_fill, hover()));
        QRectF dot(0, 0, kDot, kDot);
        dot.moveCenter(QRectF(rect()).center());
        draw_status_dot(painter, dot,
                        status_dot_style(account_.session() ? MacStatusKind::Ok : MacStatusKind::Off));
    }

 private:
    void refresh() {
        const auto* const profile = account_.profile();
        set_text(profile ? LocalizedText(QString::fromStdString(profile->email))
                         : text_without_profile(account_));
        update();
    }

    const AccountSessionManager& account_;
};

}  // namespace

LeftRail::LeftRail(App& app, LeftRailDest selected) : SideRail(upper(app, selected), lower(app, selected)) {}

std::vector<LayoutItem> LeftRail::upper(App& app, LeftRailDest selected) {
    QWidget* const brand = make_widget(row({new AppLogo(24)}, {8, 8, 8, 8}), "brand-account-toggle");
    set_tooltip(brand, LocalizedText("Quillomar"));
    auto* const settings = new Entry("rail-settings", "sliders", kSettings);
    connect(settings, &Entry::clicked, &app, [&app] { app.navigator.show(Page::Settings); });
    if (selected == LeftRailDest::Connect) {
        auto* const devices = new Entry("rail-devices", "laptop", kDevices);
        devices->setEnabled(false);
        return {centred(brand),
                22,
                centred(new Entry("rail-connect", "pc-display", kConnect, true)),
                kGap,
                centred(devices),
                kGap,
                centred(settings)};
    }

    auto* const sessions = new Entry("rail-sessions", "window-stack", kSessions);
    auto* const badge = new Badge(sessions);
    const auto count = [&app, sessions, badge] {
        sessions->setEnabled(!app.sessions.tabs().empty());
        badge->set_count(app.sessions.tabs().size());
    };
    connect(&app.sessions, &SessionRegistry::changed, sessions, count);
    count();
    connect(sessions, &Entry::clicked, &app, [&app] { app.navigator.show(Page::Sessions); });
    auto* const trust = new Entry("rail-trust-center", "shield-check", kTrustCenter);
    connect(trust, &Entry::clicked, &app, [&app] { app.navigator.show(Page::TrustCenter); });
    return {centred(brand),
            22,
            centred(new Entry("rail-home", "pc-display", kHome, true)),
            kGap,
            centred(sessions),
            kGap,
            centred(trust),
            kGap,
            centred(settings)};
}

std::vector<LayoutItem> LeftRail::lower(App& app, LeftRailDest selected) {
    auto* const account = new AccountPill(app.account);
    connect(account, &AccountPill::clicked, &app, [&app, selected] {
        if (selected == LeftRailDest::Home) {
            app.account_dialogs.confirm_and_sign_out();
        } else {
            app.navigator.show(Page::SignIn);
        }
    });
    return {centred(account)};
}

}  // namespace quillomar::app
