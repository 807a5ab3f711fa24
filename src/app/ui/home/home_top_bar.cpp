#include "app/ui/home/home_top_bar.h"

#include "app/core/account/account_dialogs.h"
#include "app/core/common/common_texts.h"
#include "app/ui/controls/common_widgets.h"
#include "app/ui/controls/layout.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kIdentity{u"%1 · %2"};

}  // namespace

HomeTopBar::HomeTopBar(const AccountSessionManager& account)
    : account_(account),
      identity_(new Label("home-identity", {}, kCaption, &AppPalette::label_secondary)),
      signed_in_(new StatusDot("home-signed-in", MacStatusKind::Off, 7)) {
    identity_->set_lines(1);
    setFixedHeight(54);
    setLayout(row({new AppLogo(22), 10, new Label(kHome, kHeading), 18,
                   new StatusDot("", MacStatusKind::Disabled, 7), 5, stretched(identity_), 18, signed_in_},
                  {18, 0, 18, 0}));
    connect(&account, &AccountSessionManager::changed, this, &HomeTopBar::refresh);
    refresh();
}

void HomeTopBar::refresh() {
    signed_in_->set_kind(account_.session() ? MacStatusKind::Ok : MacStatusKind::Off);
    const auto* const profile = account_.profile();
    if (!profile) return identity_->set_text(text_without_profile(account_));
    const QString email = QString::fromStdString(profile->email);
    const QString name = QString::fromStdString(profile->display_name);
    identity_->set_text({kIdentity, {name.isEmpty() ? email : name, email}});
}

void HomeTopBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), app_palette().window_background);
    const double line = hairline(painter);
    painter.fillRect(QRectF(0, height() - line, width(), line), app_palette().separator);
}

}  // namespace quillomar::app
