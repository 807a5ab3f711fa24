#include "app/ui/settings/account_card.h"

#include <QEvent>
#include <utility>

#include "app/core/account/account_dialogs.h"
#include "app/ui/controls/containers.h"
#include "app/ui/controls/layout.h"
#include "app/ui/settings/settings_row.h"

namespace quillomar::app {
namespace {

constexpr Text kAccount{u"Account", u"Account", u"帳號"};
constexpr Text kTwoSteps{u"two-step verification on", u"MFA enabled", u"兩步驟驗證已開啟"};
constexpr Text kOneStep{u"two-step verification off", u"MFA disabled", u"兩步驟驗證已關閉"};

constexpr Text kSuperadmin{u"Superadmin", u"superadmin", u"系統管理員"};
constexpr Text kAdmin{u"Admin", u"admin", u"管理員"};
constexpr Text kOperator{u"Operator", u"operator", u"操作員"};
constexpr Text kViewer{u"Viewer", u"viewer", u"檢視者"};

const Text& label_of(bridge::Role role) {
    switch (role) {
        case bridge::Role::Superadmin: return kSuperadmin;
        case bridge::Role::Admin: return kAdmin;
        case bridge::Role::Operator: return kOperator;
        case bridge::Role::Viewer: return kViewer;
    }
    std::unreachable();
}

}  // namespace

AccountCard::AccountCard(AccountSessionManager& account)
    : account_(account),
      title_(new Label("account-card-title", {}, kTitle)),
      subtitle_(new Label("account-card-subtitle", {}, kSmall, &AppPalette::label_secondary)) {
    setLayout(column({new Card(settings_heading("person", title_, subtitle_), 16)}));
    connect(&account, &AccountSessionManager::changed, this, &AccountCard::refresh);
    refresh();
}

void AccountCard::refresh() {
    const bridge::UserProfile* const profile = account_.profile();
    title_->set_text(profile && !profile->display_name.empty()
                         ? LocalizedText(QString::fromStdString(profile->display_name))
                         : LocalizedText(kAccount));
    if (!profile) return subtitle_->set_text(text_without_profile(account_));
    const QStringList parts{QString::fromStdString(profile->email),
                            LocalizedText(label_of(profile->role)).to_string(),
                            LocalizedText(profile->mfa_enabled ? kTwoSteps : kOneStep).to_string()};
    subtitle_->set_text(LocalizedText(parts.join(" · ")));
}

void AccountCard::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::LanguageChange) refresh();
}

}  // namespace quillomar::app
