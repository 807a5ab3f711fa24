// The part of AccountSessionManager that restores the login that was saved by the last run of the app.

#include "app/core/account/account_session_manager.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "base/strings.h"
#include "client/bridge/calls.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

constexpr std::string_view kSeedFound = "[legacy_totp_seed_found]";

constexpr Text kAnotherInstanceRunning{
    u"Quillomar is already running on this computer, in another window or another login. Switch to that window, or quit it first, then press Retry.",
    u"Quillomar 已在本机的另一个窗口或登录会话中运行。请切换到那个窗口,或先退出它,再点击重试。",
    u"Quillomar 已在本機的另一個視窗或另一個登入中執行。請切換到該視窗，或先將其結束，再按「重試」。"};
constexpr Text kSessionStoreInaccessible{
    u"The folder with your saved login cannot be used. Check that it exists and that you may read and write it, then press Retry. File: %1. Details: %2",
    u"无法访问保存登录信息的文件夹,请检查该文件夹是否存在、当前用户是否有读写权限,然后点击重试。文件: %1。详情: %2",
    u"無法存取儲存登入資訊的資料夾。請檢查該資料夾是否存在、目前的使用者是否有讀寫權限，然後按「重試」。檔案：%1。詳情：%2"};
constexpr Text kSessionFileLocked{
    u"Another program is using the file with your saved login, so it could not be checked and you are signed out. Wait a moment, then press Retry. If that does not help, close all Quillomar windows and try again: %1",
    u"登录文件正被另一个进程占用,暂时无法校验,已退出登录。请稍候片刻后点击重试;如仍失败,请关闭所有 Quillomar 窗口后再试: %1",
    u"登入檔案正由另一個程式使用，暫時無法檢查，你已登出。請稍候再按「重試」；如仍失敗，請關閉所有 Quillomar 視窗後再試一次：%1"};
constexpr Text kLegacySeedNotRemovable{
    u"A login file of an older version may still hold your two-step verification (TOTP) secret, and it could not be removed, so you are signed out. Quit any older Quillomar that is still running, then press Retry. If that does not help, delete this file (and the file of the same name ending in .key) and press Retry: %1. The secret may have been read already, so replace it soon: members of a team ask their account administrator for a reset, account owners email %2.",
    u"旧版登录文件可能仍保存着两步验证(TOTP)密钥,但现在无法清除,已退出登录。请先完全退出仍在运行的旧版 Quillomar,再点击重试;如仍失败,请手动删除以下文件(及同名 .key 文件)后点击重试: %1。该密钥此前可能已被读取,请尽快更换两步验证:团队成员请联系账号管理员重置,账号所有者请发邮件至 %2。",
    u"舊版的登入檔案可能仍存有兩步驟驗證（TOTP）金鑰，但目前無法清除，你已登出。請先完全結束仍在執行的舊版 Quillomar，再按「重試」；如仍失敗，請手動刪除以下檔案（以及同名的 .key 檔案），再按「重試」：%1。該金鑰先前可能已遭讀取，請儘快更換兩步驟驗證：團隊成員請聯絡帳號管理員重設，帳號擁有者請寄信至 %2。"};

constexpr Text kAnotherService{
    u"This version of Quillomar uses another account service. Please sign in again.",
    u"此版本的 Quillomar 使用另一个账号服务，请重新登录。",
    u"此版本的 Quillomar 使用另一個帳號服務，請重新登入。"};

/// Returns the marker file that an older version may have left next to the saved login.
std::filesystem::path totp_rebind_marker(std::filesystem::path session_file) {
    return session_file += ".totp-rebind-required";
}

std::string without_seed_mark(std::string text) {
    for (std::size_t at; (at = text.find(kSeedFound)) != std::string::npos;)
        text.erase(at, kSeedFound.size());
    return std::string(base::trim(text));
}

RestoreFailure advice(LocalizedText text) { return {.text = std::move(text), .gives_advice = true}; }

/// Returns the reason why the app can't continue with the library's result, or std::nullopt if it can.
std::optional<RestoreFailure> restore_failure(const bridge::AccountErrorInfo& outcome, const QString& path) {
    const std::string& code = outcome.code;
    if (code == "legacy_session_seed_not_removed" || code == "session_file_not_removed") {
        const auto support = QString::fromStdString(std::string(platform::kSupportAddress));
        return advice({kLegacySeedNotRemovable, {path, support}});
    }
    if (code == "session_lock_unavailable") return advice({kSessionFileLocked, {path}});
    if (code == "another_instance_running") return advice(kAnotherInstanceRunning);
    if (code == "session_store_inaccessible") {
        const QString detail = QString::fromStdString(without_seed_mark(outcome.message));
        return advice({kSessionStoreInaccessible, {path, detail}});
    }
    if (code == "bridge_call_failed")
        return RestoreFailure{.text = LocalizedText(QString::fromStdString(outcome.message))};
    return std::nullopt;
}

bool seed_was_found(const bridge::AccountErrorInfo& outcome) {
    return outcome.message.find(kSeedFound) != std::string::npos ||
           outcome.code == "legacy_totp_seed_scrubbed" || outcome.code == "legacy_session_removed" ||
           outcome.code == "legacy_session_seed_not_removed";
}

}  // namespace

QFuture<AccountSessionManager::Restored> AccountSessionManager::restore_account_session_once() {
    return restoring_.run(generation_, [this] { return restore_account_session(); });
}

QFuture<AccountSessionManager::Restored> AccountSessionManager::restore_account_session() {
    const std::int64_t generation = generation_;
    const std::string path = session_file().string();
    const auto loaded = co_await library_.ask<call::account_load_session>(path);
    const bridge::AccountErrorInfo outcome = loaded.error.value_or(bridge::AccountErrorInfo());
    const std::string& code = outcome.code;
    std::error_code ignored;
    if (seed_was_found(outcome) || std::filesystem::exists(totp_rebind_marker(path), ignored))
        totp_rebind_required_ = true;
    if (generation != generation_) co_return {};
    if (const auto failure = restore_failure(outcome, QString::fromStdString(path))) {
        if (session_) end_session("start-up");
        co_return fail(*failure);
    }
    if (code == "legacy_session_removed" || code == "session_file_removed") {
        log_warn("account", "restoreAccountSession: session file was removed (" + code +
                                "); user must log in again (N-01)");
    }
    const bool usable = loaded.session && (!loaded.error || code == "legacy_totp_seed_scrubbed");
    const bool signed_in = usable && loaded.session->access_token;
    if (signed_in && !loaded.session->base_url.empty() && loaded.session->base_url != service.origin) {
        log_warn("account", "removing the saved login of another account service", loaded.session->base_url);
        pending_sign_in_notice_ = kAnotherService;
        co_await remove_saved_login();
        co_return {};
    }
    if (signed_in) set_session(loaded.session);
    Q_EMIT changed();
    if (signed_in) {
        probe_active_pop();
        Q_EMIT session_installed();
        renew_profile();  // runs in the background; the saved profile is used until then
    }
    co_return {};
}

void AccountSessionManager::acknowledge_totp_rebind() {
    totp_rebind_required_ = false;
    std::error_code error;
    std::filesystem::remove(totp_rebind_marker(session_file()), error);
    if (error) log_warn("account", "acknowledgeTotpRebind: marker not removed", error.message());
    Q_EMIT changed();
}

}  // namespace quillomar::app
