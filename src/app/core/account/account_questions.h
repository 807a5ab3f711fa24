#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/stage.h"

namespace quillomar::app {

class AccountSessionManager;
struct SignOutResult;

/// While AccountSessionManager::signing_out().
inline constexpr Text kSigningOut{
    u"Signing out… Waiting for the server to confirm before you can sign in again.",
    u"正在退出登录……需等待服务器确认后才能重新登录。", u"正在登出……需等待伺服器確認後才能重新登入。"};

/// Returns "Signed in" or "Not signed in", for places whose usual text needs a profile. A signed-in account
/// has none while the account service doesn't send it.
Words text_without_profile(const AccountSessionManager& account);

/// What people are asked and told when they leave their account, or should change something about it.
class AccountQuestions : public QObject {
    Q_OBJECT
 public:
    AccountQuestions(AccountSessionManager& account, Stage& stage) : account_(account), stage_(stage) {}

    /// The account menu: shows who is signed in, and signs them out everywhere if they want it.
    QFuture<void> confirm_and_sign_out();

    /// Signs out on this computer, and doesn't give in until the saved login has gone. The sign-in page says
    /// the notice.
    QFuture<void> sign_out_here(Words notice = {});

    /// Where AccountSessionManager::totp_rebind_required().
    QFuture<void> show_totp_rebind_notice();

 private:
    AccountSessionManager& account_;
    Stage& stage_;
};

}  // namespace quillomar::app
