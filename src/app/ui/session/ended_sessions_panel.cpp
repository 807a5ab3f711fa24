#include "app/ui/session/ended_sessions_panel.h"

#include <QTimer>

#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/icon_button.h"
#include "app/ui/controls/label.h"
#include "app/ui/controls/layout.h"
#include "app/ui/controls/mac_button.h"

namespace quillomar::app {
namespace {

constexpr Text kEnded{u"The session with %1 has ended", u"与 %1 的会话已结束", u"與 %1 的工作階段已結束"};
constexpr Text kDismiss{u"Dismiss", u"关闭提示", u"關閉提示"};

constexpr int kSpacing = 14;

class EndedSessionCard : public Card {
 public:
    EndedSessionCard(App& app, const EndedSession& ended)
        : Card(new QVBoxLayout, 16), app_(app), target_(ended.target) {
        setObjectName("ended-session");
        auto* const dismiss = new IconButton("ended-session-dismiss", "x-lg", kDismiss);
        auto* const details =
            new MacButton("ended-session-details", kDetails, MacButtonVariant::Plain, MacButtonSize::Small);
        connect_ = new MacButton("ended-session-connect", kConnectAgain, MacButtonVariant::Accent,
                                 MacButtonSize::Small);
        auto* const title = new Label("ended-session-title", {kEnded, {ended.label}}, kStrong);
        auto* const reason =
            new Label("ended-session-reason", ended.reason, kBody, &AppPalette::label_secondary);
        const LayoutItem icon = new IconView("exclamation-triangle", 16, &AppPalette::warning);
        add(*static_cast<QVBoxLayout*>(layout()),
            {row({icon.aligned(Qt::AlignTop), 10, stretched(column({title, 3, reason})), 12,
                  LayoutItem(dismiss).aligned(Qt::AlignTop)}),
             10, row({8, connect_, 8, details, kStretch}, {18, 0, 0, 0})});
        details->setVisible(!ended.details.isEmpty());
        connect_->setVisible(ended.refused_until.hasExpired());
        const std::chrono::milliseconds refused(ended.refused_until.remainingTime());
        QTimer::singleShot(refused, Qt::PreciseTimer, connect_, &QWidget::show);

        connect(connect_, &MacButton::clicked, this, [this, ended] { app_.connector.connect_again(ended); });
        connect(details, &MacButton::clicked, this,
                [this, text = ended.details] { app_.navigator.ask({.details = text}); });
        connect(dismiss, &IconButton::clicked, this, [this] { app_.sessions.dismiss_ended(target_); });
        connect(&app.sessions, &SessionRegistry::changed, this, &EndedSessionCard::refresh);
        refresh();
    }

 private:
    void refresh() { connect_->set_busy(app_.sessions.is_connecting(target_)); }

    App& app_;
    const QString target_;
    MacButton* connect_;
};

}  // namespace

EndedSessionsPanel::EndedSessionsPanel(App& app) : app_(app) {
    setLayout(column({}));
    connect(&app.sessions, &SessionRegistry::changed, this, &EndedSessionsPanel::refresh);
    refresh();
}

void EndedSessionsPanel::refresh() {
    const auto& all = app_.sessions.ended();
    std::erase_if(cards_, [&](const auto& card) {
        if (std::ranges::find(all, card.first, &EndedSession::target) != all.end()) return false;
        card.second->hide();
        card.second->deleteLater();  // not now, because its own button may have caused this call
        return true;
    });
    for (const EndedSession& ended : all) {
        QWidget*& card = cards_[ended.target];
        if (card) continue;
        card = make_widget(column({new EndedSessionCard(app_, ended)}, {0, 0, 0, kSpacing}));
        layout()->addWidget(card);
    }
}

}  // namespace quillomar::app
