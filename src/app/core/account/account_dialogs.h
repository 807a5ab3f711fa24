#pragma once

#include <QFuture>
#include <QObject>

#include "app/core/common/navigator.h"

namespace quillomar::app {

class AccountSessionManager;
struct SignOutResult;

/// Shown while AccountSessionManager::signing_out().
inline constexpr Text kSigningOut{
    u"Signing out… Waiting for the server to confirm before you can sign in again.",
    u"正在退出登录……需等待服务器确认后才能重新登录。", u"正在登出……需等待伺服器確認後才能重新登入。"};

/// Returns "Signed in" or "Not signed in", for places whose usual text needs a profile. A signed-in account
/// has none while the account service doesn't send it.
LocalizedText text_without_profile(const AccountSessionManager& account);

/// Dialogs about the account: for signing out, and for changes that the user has to make.
class AccountDialogs : public QObject {
    Q_OBJECT
 public:
    AccountDialogs(AccountSessionManager& account, Navigator& navigator)
        : account_(account), navigator_(navigator) {}

    /// Shows the signed-in user. After a confirmation, signs them out on all devices.
    QFuture<void> confirm_and_sign_out();

    /// Signs out on this computer. If the saved login can't be removed, asks the user to retry until it is
    /// gone. The sign-in page shows `notice`.
    QFuture<void> sign_out_here(LocalizedText notice = {});

    /// Asks the user to replace the two-step verification key. Call it if
    /// AccountSessionManager::totp_rebind_required() returns true.
    QFuture<void> show_totp_rebind_notice();

 private:
    AccountSessionManager& account_;
    Navigator& navigator_;
};

}  // namespace quillomar::app
