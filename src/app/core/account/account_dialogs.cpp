/*
 * Runs the account dialogs as coroutines: each asks through the navigator, waits for the answer
 * and then acts on the session manager. Signing out everywhere needs two confirmations first and
 * lists afterwards what remained unfinished. Signing out here acts at once and afterwards repeats
 * its question until the saved login is removed. The coroutines use this object and both of its
 * references after waiting, so these must outlive an open dialog.
 */
#include "app/core/account/account_dialogs.h"

#include "app/core/account/account_session_manager.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

constexpr Text kAccount{u"Account", u"账号", u"帳號"};
constexpr Text kSignedInAs{u"Signed in as %1", u"当前登录:%1", u"目前登入：%1"};
constexpr Text kSignedIn{u"Signed in", u"已登录", u"已登入"};
constexpr Text kNotSignedIn{u"Not signed in", u"未登录", u"未登入"};
constexpr Text kSignOut{u"Sign out…", u"退出登录…", u"登出…"};

constexpr Text kReallySignOut{u"Sign out?", u"退出登录?", u"要登出嗎？"};
constexpr Text kWhatSignOutDoes{
    u"Signing out ends this account's sign-in on every device, including your other computers, phones and tablets. Each of them will need to sign in again.",
    u"退出后,本账号在所有设备上的登录都会失效(包括你的其他电脑、手机和平板),每台设备都需要重新登录。",
    u"登出後，本帳號在所有裝置上的登入都會失效（包括你的其他電腦、手機和平板），每台裝置都需要重新登入。"};
constexpr Text kSignOutEverywhere{u"Sign out everywhere", u"退出所有设备的登录", u"登出所有裝置"};

constexpr Text kIncomplete{u"Sign-out not fully completed", u"退出登录未完全完成", u"登出未完全完成"};
constexpr Text kNotConfirmed{
    u"The server could not confirm the sign-out (are you offline?). This login stays valid until it expires; sign in and out again once you are connected to revoke it.",
    u"服务器未能确认退出登录(可能处于离线状态)。此登录在过期前仍然有效;请在联网后重新登录再退出,以便将其作废。",
    u"伺服器未能確認登出（可能處於離線狀態）。此登入在過期前仍然有效；請在連線後重新登入再登出，以便將其作廢。"};
// The login itself is still on the device here, whereas kResidue is for a login that is gone but
// has left other files behind. %1 is the text that the sign-out result carries for the failure.
constexpr Text kNotRemoved{
    u"The saved login could not be removed from this device. Quit every Quillomar window, then delete this file (and the file of the same name ending in .key): %1",
    u"无法从本机删除已保存的登录。请关闭所有 Quillomar 窗口,然后删除以下文件(以及同名的 .key 文件):%1",
    u"無法從本機刪除已儲存的登入。請關閉所有 Quillomar 視窗，然後刪除以下檔案（以及同名的 .key 檔案）：%1"};
constexpr Text kResidue{
    u"Your saved login was removed from this device, but some leftover files could not be cleaned up. Quit every Quillomar window and delete them: %1",
    u"已从本机删除保存的登录,但部分残留文件未能清理。请关闭所有 Quillomar 窗口后删除这些文件:%1",
    u"已從本機刪除儲存的登入，但部分殘留檔案未能清理。請關閉所有 Quillomar 視窗後刪除這些檔案：%1"};

constexpr Text kSignedOut{u"Signed out", u"已退出登录", u"已登出"};
// Used by sign_out_here(), where the session has already left memory and just the removal from
// disk is outstanding.
constexpr Text kStillSaved{
    u"You are signed out in this window, but the saved login could not be removed from this device: %1\n\nQuitting Quillomar now does not finish signing out. Press Retry.",
    u"本窗口已退出登录，但未能从本机删除保存的登录信息：%1\n\n现在退出 Quillomar 并不能完成退出登录。请点「重试」。",
    u"本視窗已登出，但未能從本機刪除儲存的登入資訊：%1\n\n現在結束 Quillomar 並不能完成登出。請按「重試」。"};

constexpr Text kReplaceKey{u"Replace your two-step verification key", u"请更换两步验证密钥",
                           u"請更換兩步驟驗證金鑰"};
constexpr Text kWhyReplaceKey{
    u"An older version of Quillomar kept your two-step verification (TOTP) secret on this device. It has now been removed, but anyone who could read this device's files before may have copied it, so the secret must be replaced. If your login belongs to a team account, ask your account administrator to reset two-step verification for you. If you are the account owner, email %1 — only Quillomar can reset an owner's two-step verification. Then scan the new code with your authenticator app when you next sign in.",
    u"旧版 Quillomar 曾把你的两步验证(TOTP)密钥保存在本机。该密钥现已删除,但此前能读取本机文件的人可能已经复制了它,因此必须更换。如果你的登录属于团队账号,请让账号管理员为你重置两步验证;如果你是账号所有者,请发邮件至 %1 —— 所有者的两步验证只能由 Quillomar 重置。重置后,在下次登录时用验证器 App 扫描新的二维码重新绑定。",
    u"舊版 Quillomar 曾把你的兩步驟驗證（TOTP）金鑰儲存在本機。該金鑰現已刪除，但此前能讀取本機檔案的人可能已經複製了它，因此必須更換。如果你的登入屬於團隊帳號，請讓帳號管理員為你重設兩步驟驗證；如果你是帳號擁有者，請寄信至 %1 —— 擁有者的兩步驟驗證只能由 Quillomar 重設。重設後，在下次登入時用驗證器 App 掃描新的 QR 碼重新綁定。"};
constexpr Text kUnderstood{u"I understand", u"我知道了", u"我知道了"};

LocalizedText signed_in_text(const AccountSessionManager& account) {
    QStringList names;
    if (const bridge::UserProfile* const profile = account.profile()) {
        names << QString::fromStdString(profile->display_name).trimmed()
              << QString::fromStdString(profile->email);
        // A null QString equals an empty one, so this drops both kinds. A display name of nothing
        // but spaces leaves the email alone, without a separator.
        names.removeAll(QString());
    }
    // A missing profile and a profile with two empty fields both end up with the text that needs
    // no name.
    return names.isEmpty() ? text_without_profile(account) : LocalizedText(kSignedInAs, {names.join(u" · ")});
}

/// Returns an empty string if the sign-out was complete.
QString remaining_problems(const SignOutResult& result) {
    // The three problems are independent, so the text can have up to three paragraphs, with the
    // server's part first.
    QStringList paragraphs;
    if (result.server_error) paragraphs << LocalizedText(kNotConfirmed).to_string();
    if (result.removal_error) paragraphs << LocalizedText(kNotRemoved, {*result.removal_error}).to_string();
    if (result.residue) paragraphs << LocalizedText(kResidue, {*result.residue}).to_string();
    return paragraphs.join(u"\n\n");
}

}  // namespace

// Looks at the session alone, so a session whose profile is absent still counts as signed in.
LocalizedText text_without_profile(const AccountSessionManager& account) {
    return account.session() ? kSignedIn : kNotSignedIn;
}

QFuture<void> AccountDialogs::confirm_and_sign_out() {
    // While a sign-out is running, a second one isn't offered.
    if (account_.signing_out()) co_return;
    Question menu{.title = kAccount, .text = signed_in_text(account_), .yes = kSignOut, .no = kClose};
    if (!co_await navigator_.ask(std::move(menu))) co_return;
    // This question opens where the user has just clicked, so the second half of a double click
    // could confirm it. Clicks in the first 600 ms are therefore ignored, and Enter doesn't
    // trigger the sign-out either.
    Question confirmation{.title = kReallySignOut,
                          .text = kWhatSignOutDoes,
                          .yes = kSignOutEverywhere,
                          .no = kCancel,
                          .destructive = true,
                          .dismissible = false,
                          .enter_activates_primary = false,
                          .ignore_clicks_for = std::chrono::milliseconds(600)};
    if (!co_await navigator_.ask(std::move(confirmation))) co_return;
    // Declining either question returns before this point, with the session unchanged.
    const SignOutResult result = co_await account_.sign_out_once();
    const QString left = remaining_problems(result);
    // A complete sign-out ends without another dialog.
    if (left.isEmpty()) co_return;
    Question incomplete{.title = kIncomplete, .text = LocalizedText(left), .yes = kClose};
    co_await navigator_.ask(std::move(incomplete));
}

QFuture<void> AccountDialogs::sign_out_here(LocalizedText notice) {
    // Has to be read before local_sign_out(), which clears the session before its future finishes.
    const bool was_signed_in = account_.session().has_value();
    // The future is kept rather than awaited here, so that the sign-in page can appear while the
    // saved login is still being removed.
    const auto signed_out = account_.local_sign_out(std::move(notice));
    if (!was_signed_in) navigator_.show(Page::SignIn);  // otherwise the sign-out itself has shown it
    SignOutResult result = co_await signed_out;
    // Each round shows the latest error. Two failures followed by a success give two dialogs. The
    // answer isn't evaluated, since Retry is the one way on.
    while (result.removal_error) {
        Question retry{.title = kSignedOut,
                       .text = LocalizedText(kStillSaved, {*result.removal_error}),
                       .yes = kRetry,
                       .dismissible = false};
        co_await navigator_.ask(std::move(retry));
        // The notice was handed over with the first attempt, so retries pass none.
        result = co_await account_.local_sign_out();
    }
}

QFuture<void> AccountDialogs::show_totp_rebind_notice() {
    const auto support = QString::fromStdString(std::string(platform::kSupportAddress));
    Question notice{.title = kReplaceKey,
                    .text = LocalizedText(kWhyReplaceKey, {support}),
                    .yes = kUnderstood,
                    .dismissible = false};
    co_await navigator_.ask(std::move(notice));
    // Comes after the wait, so a notice that was still open when the app quit isn't recorded as
    // acknowledged.
    account_.acknowledge_totp_rebind();
}

}  // namespace quillomar::app
