#include "app/ui/hosting/grant_expiry_banner.h"

#include <QPainter>

#include "app/core/trust/grant_texts.h"
#include "app/ui/theme/drawing.h"

namespace quillomar::app {
namespace {

constexpr Text kExpires{u"This device's remote-control permission expires on %1",
                        u"本设备的远程控制权限将于以下时间到期：%1",
                        u"本裝置的遠端控制權限將於以下時間到期：%1"};
constexpr Text kExpired{u"This device's remote-control permission expired on %1",
                        u"本设备的远程控制权限已于以下时间到期：%1",
                        u"本裝置的遠端控制權限已於以下時間到期：%1"};
constexpr Text kRequestLater{
    u"It cannot be renewed early; after it expires, request it again in the Trust Center and the account owner approves it in the portal at %1.",
    u"权限不能提前续期；到期后请在信任中心重新申请，由账号所有者在门户批准：%1。",
    u"權限無法提前續期；到期後請在信任中心重新申請，由帳號擁有者在入口網站核准：%1。"};
constexpr Text kRequestNow{
    u"Request it again in the Trust Center; the account owner approves it in the portal at %1.",
    u"请在信任中心重新申请，由账号所有者在门户批准：%1。",
    u"請在信任中心重新申請，由帳號擁有者在入口網站核准：%1。"};

}  // namespace

GrantExpiryBanner::GrantExpiryBanner()
    : ClickableWidget("home-grant-expiring", {}, kCardRadius),
      icon_(new IconView("clock", 18)),
      title_(new Label({}, kStrong)),
      advice_(new Label({}, kCaption, &AppPalette::label_secondary)) {
    QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    setLayout(row({LayoutItem(icon_).aligned(Qt::AlignTop), 10, stretched(column({title_, 3, advice_}))},
                  {12, 12, 12, 12}));
    hide();
}

void GrantExpiryBanner::show_expiry(const GrantExpiry& expiry) {
    setHidden(expiry.kind == GrantExpiryKind::None);
    const bool lapsed = expiry.kind == GrantExpiryKind::Lapsed;
    setObjectName(lapsed ? "home-grant-lapsed" : "home-grant-expiring");
    colour_ = lapsed ? &AppPalette::danger : &AppPalette::warning;
    icon_->set_icon(lapsed ? "exclamation-circle" : "clock", colour_);
    const LocalizedText title(lapsed ? kExpired : kExpires,
                              {format_local_date_time_minutes(expiry.not_after)});
    title_->set_text(title);
    advice_->set_text({lapsed ? kRequestNow : kRequestLater, {portal_host_name()}});
    set_text(title);  // for screen readers
}

void GrantExpiryBanner::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    draw_tinted_box(painter, rect(), kCardRadius, colour_.now(), 0.1 + 0.06 * hover());
}

}  // namespace quillomar::app
