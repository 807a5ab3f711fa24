#include <fmt/format.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/account/controller_capability_store.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/trust/grant_texts.h"
#include "app/core/trust/trust_center.h"
#include "client/bridge/calls.h"

/// Replaces this device's controller key if it can no longer be used.
namespace quillomar::app {
namespace {

using Status = ControllerKeyRecoveryStatus;

// After a connection has failed

constexpr Text kKeyUnusable{u"Controller key unusable", u"本机控制端密钥不可用", u"本機控制端金鑰不可用"};
constexpr Text kRegenerateAndRequest{u"Regenerate this device's controller key and request authorization",
                                     u"重新生成本机控制端密钥并申请授权",
                                     u"重新產生本機控制端金鑰並申請授權"};
constexpr Text kReallyRegenerate{u"Regenerate the controller key?", u"确认重新生成本机控制端密钥？",
                                 u"確認重新產生本機控制端金鑰？"};
constexpr Text kWhatRegenerateDoes{
    u"This will:\n1. Move this device's old key record into a backup file next to it (nothing is deleted);\n2. Create a new controller key;\n3. Submit a device authorization request.\nUntil the account owner approves it on the Device grants page of the portal, this device cannot connect to any device.",
    u"将执行：\n1. 把本机旧的密钥记录移到同目录的备份文件（不会删除）；\n2. 生成新的控制端密钥；\n3. 提交设备授权申请。\n在账号所有者于管理后台「设备授权」页批准之前，本机无法连接任何设备。",
    u"將執行：\n1. 把本機舊的金鑰記錄移到同目錄的備份檔（不會刪除）；\n2. 產生新的控制端金鑰；\n3. 送出裝置授權申請。\n在帳號擁有者於入口網站「裝置授權」頁核准之前，本機無法連線到任何裝置。"};
constexpr Text kRegenerate{u"Regenerate", u"确认重新生成", u"確認重新產生"};
constexpr Text kCreating{u"Creating the new key and submitting the request…",
                         u"正在生成新密钥并提交授权申请…", u"正在產生新金鑰並送出授權申請…"};
constexpr Text kConnectSubmitted{
    u"New controller key created and authorization requested. Ask the account owner to approve this device on the Device grants page of the portal; after that you can connect.",
    u"已生成新的控制端密钥并提交授权申请。请账号所有者在管理后台「设备授权」页批准本机，批准后即可连接。",
    u"已產生新的控制端金鑰並送出授權申請。請帳號擁有者在入口網站「裝置授權」頁核准本機，核准後即可連線。"};

// After the account has revoked the key, or if the key wasn't created for this account

constexpr Text kNewKeyAndRequest{u"Create a new key and request again", u"生成新密钥并重新申请",
                                 u"產生新金鑰並重新申請"};
constexpr Text kReallyNewKey{u"Create a new key and request again?", u"生成新密钥并重新申请？",
                             u"產生新金鑰並重新申請？"};
constexpr Text kWhatNewKeyDoes{
    u"This will:\n1. Retire this device's old controller key; its record moves to a backup file next to it (nothing is deleted), and the revoked key is never used to request again;\n2. Create a new controller key;\n3. Request device permission for the new key.\nUntil an account owner or admin approves it (Device grants page of the portal at %1, or with the account's verification code in the Quillomar trust center), this device cannot remote-control.",
    u"将执行：\n1. 本机旧的控制端密钥作废，旧记录移到同目录的备份文件（不会删除），已撤销的密钥不会再用于申请；\n2. 生成新的控制端密钥；\n3. 为新密钥提交设备授权申请。\n账号所有者或管理员批准之前（门户 %1 的「设备授权」页，或在 Quillomar 信任中心用账号动态码批准），本机不能远控。",
    u"將執行：\n1. 本機舊的控制端金鑰作廢，舊記錄移到同目錄的備份檔（不會刪除），已撤銷的金鑰不會再用於申請；\n2. 產生新的控制端金鑰；\n3. 為新金鑰送出裝置授權申請。\n帳號擁有者或管理員核准之前（入口網站 %1 的「裝置授權」頁，或在 Quillomar 信任中心以帳號的驗證碼核准），本機無法遠端控制。"};
constexpr Text kWhatNewKeyDoesToAnother{
    u"This will:\n1. Put this device's old controller key aside: its record moves to a backup file next to it (nothing is deleted);\n2. Create a new controller key for your account;\n3. Request device permission for the new key.\nUntil an account owner or admin approves it (Device grants page of the portal at %1, or with the account's verification code in the Quillomar trust center), this device cannot remote-control.",
    u"将执行：\n1. 停用本机旧的控制端密钥，旧记录移到同目录的备份文件（不会删除）；\n2. 为你的账号生成新的控制端密钥；\n3. 为新密钥提交设备授权申请。\n账号所有者或管理员批准之前（门户 %1 的「设备授权」页，或在 Quillomar 信任中心用账号动态码批准），本机不能远控。",
    u"將執行：\n1. 停用本機舊的控制端金鑰，舊記錄移到同目錄的備份檔（不會刪除）；\n2. 為你的帳號產生新的控制端金鑰；\n3. 為新金鑰送出裝置授權申請。\n帳號擁有者或管理員核准之前（入口網站 %1 的「裝置授權」頁，或在 Quillomar 信任中心以帳號的驗證碼核准），本機無法遠端控制。"};
constexpr Text kCreateNewKey{u"Create new key", u"生成新密钥", u"產生新金鑰"};
constexpr Text kNewKeySubmitted{
    u"A new controller key was created and its permission requested; waiting for an account owner or admin to approve.",
    u"已生成新的控制端密钥并提交授权申请，等待账号所有者或管理员批准。",
    u"已產生新的控制端金鑰並送出授權申請，等待帳號擁有者或管理員核准。"};

// Results

constexpr Text kGrantFailed{
    u"The new key was created (the old record is backed up), but submitting the authorization request failed: %1. You can request it again in the Trust Center.",
    u"新密钥已生成（旧记录已备份），但提交授权申请失败：%1。可稍后在「信任中心」重新申请。",
    u"新金鑰已產生（舊記錄已備份），但送出授權申請失敗：%1。可稍後在「信任中心」重新申請。"};
constexpr Text kRegenerateFailed{u"Regeneration failed and this device's key record was not changed: %1",
                                 u"重新生成失败，本机密钥记录未改动：%1",
                                 u"重新產生失敗，本機金鑰記錄未變更：%1"};
constexpr Text kChangedMeanwhile{u"the state of its permission has changed in the meantime.",
                                 u"授权状态在此期间已变化。", u"授權狀態在此期間已變更。"};
constexpr Text kBackedUp{u"The old record was backed up to: %1", u"旧记录已备份到：%1",
                         u"舊記錄已備份到：%1"};

Question result_question(const KeyRecoveryOutcome& outcome, const Text& title, const Text& submitted) {
    const QString detail = QString::fromStdString(outcome.detail);
    QStringList paragraphs;
    if (outcome.status == Status::Submitted) paragraphs << LocalizedText(submitted).to_string();
    if (outcome.status == Status::GrantFailed)
        paragraphs << LocalizedText(kGrantFailed, {detail}).to_string();
    if (outcome.status == Status::RegenerateFailed)
        paragraphs << LocalizedText(kRegenerateFailed, {detail}).to_string();
    if (outcome.backup_path)
        paragraphs << LocalizedText(kBackedUp, {QString::fromStdString(*outcome.backup_path)}).to_string();
    return {.title = title, .text = LocalizedText(paragraphs.join(u"\n\n")), .yes = kClose};
}

/// Returns the text without its full stop.
QString without_full_stop(const LocalizedText& sentence) {
    const QString text = sentence.to_string();
    return text.endsWith(u'.') || text.endsWith(u'。') ? text.chopped(1) : text;
}

std::string text_of(const bridge::TrustBridgeErrorInfo& error) {
    return error.message.empty() ? error.code : error.code + ": " + error.message;
}

}  // namespace

QFuture<KeyRecoveryOutcome> TrustCenter::run_key_recovery(KeyRecoverySteps steps) {
    const std::int64_t generation = generation_;
    const bool confirmed = co_await navigator_.ask(steps.confirm);
    if (!confirmed || !is_current(generation)) co_return KeyRecoveryOutcome();
    log_info("trust", "controller key recovery: confirmed, regenerating");
    if (!steps.progress.empty()) navigator_.show_notice(steps.progress);

    const auto profile = co_await account_.require_profile();
    if (!profile || !steps.still_wanted()) {
        const LocalizedText why =
            profile ? LocalizedText(kChangedMeanwhile) : service_error_text(profile.error());
        log_warn("trust", "controller key recovery: stopped before regenerating",
                 profile ? "state_changed" : profile.error().text());
        co_return KeyRecoveryOutcome(Status::RegenerateFailed, std::nullopt, why.to_string().toStdString());
    }
    const auto made = co_await library_.ask<call::trust_regenerate_unusable_controller_key>(
        profile->id, controller_label());
    KeyRecoveryOutcome outcome{.backup_path = made.stale_backup_path};
    if (made.error || !made.summary) {
        outcome.status = Status::RegenerateFailed;
        outcome.detail = made.error ? text_of(*made.error) : "no_controller_key";
        log_error("trust", "controller key recovery: regenerate failed " + outcome.detail);
        co_return outcome;
    }
    log_info("trust", fmt::format("controller key recovery: new key backend={} backup={}",
                                  made.summary->key_storage_backend, outcome.backup_path.value_or("none")));

    const std::string key = made.summary->controller_raw_pubkey_hex;
    const auto request = co_await grants_.request_device_grant(key, grant_device_label(key));
    if (request.error) {
        outcome.status = Status::GrantFailed;
        outcome.detail = without_full_stop(grant_error_text(*request.error)).toStdString();
        log_error("trust", "controller key recovery: grant request failed " + request.error->text());
        co_return outcome;
    }
    outcome.status = Status::Submitted;
    log_info("trust", "controller key recovery: grant requested");
    co_return outcome;
}

QFuture<std::optional<KeyRecoveryOutcome>> TrustCenter::recover_controller_key(LocalizedText failure,
                                                                               QString details) {
    if (state_.recovering) co_return std::nullopt;
    const std::int64_t generation = generation_;
    state_.recovering = true;
    const Question offer{.title = kKeyUnusable,
                         .text = failure,
                         .yes = kRegenerateAndRequest,
                         .no = kCancel,
                         .details = details};
    std::optional<KeyRecoveryOutcome> outcome;
    if (co_await navigator_.ask(offer)) {
        const KeyRecoverySteps steps{.confirm = {.title = kReallyRegenerate,
                                                 .text = kWhatRegenerateDoes,
                                                 .yes = kRegenerate,
                                                 .no = kCancel,
                                                 .enter_activates_primary = false},
                                     .progress = kCreating,
                                     .still_wanted = [] { return true; }};
        outcome = co_await run_key_recovery(steps);
    }
    if (!is_current(generation)) co_return outcome;
    state_.recovering = false;
    Q_EMIT changed();
    if (outcome && outcome->status != Status::Declined) {
        navigator_.dismiss_notice();
        refresh_trust_center();
        const Question result = result_question(*outcome, kKeyUnusable, kConnectSubmitted);
        co_await navigator_.ask(result);
    }
    co_return outcome;
}

bool TrustCenter::can_recover_revoked_key() const {
    const DeviceGrantState state = panel_grant_state();
    return (state == DeviceGrantState::Revoked || state == DeviceGrantState::AnotherAccount) &&
           !device_key().empty() && state_.loaded && !state_.loading && !state_.load_error &&
           !state_.missing_configuration;
}

QFuture<void> TrustCenter::recover_revoked_key() {
    if (state_.recovering || state_.generating || !can_recover_revoked_key()) co_return;
    const std::int64_t generation = generation_;
    const std::string old_key = device_key();
    const Text& explanation = is_key_of_another_account() ? kWhatNewKeyDoesToAnother : kWhatNewKeyDoes;
    state_.recovering = true;
    Q_EMIT changed();

    KeyRecoveryOutcome outcome;
    const auto hardware = co_await hardware_.controller_hardware_status_cached();
    if (hardware.available) {
        const KeyRecoverySteps steps{
            .confirm = {.title = kReallyNewKey,
                        .text = {explanation, {portal_host_name()}},
                        .yes = kCreateNewKey,
                        .no = kCancel,
                        .dismissible = false,
                        .enter_activates_primary = false},
            .progress = {},
            .still_wanted = [this, old_key] { return can_recover_revoked_key() && device_key() == old_key; }};
        outcome = co_await run_key_recovery(steps);
    }
    if (!is_current(generation)) co_return;
    if (outcome.status != Status::Declined) {
        co_await refresh_trust_center();
        const Question result = result_question(outcome, kNewKeyAndRequest, kNewKeySubmitted);
        co_await navigator_.ask(result);
        if (!is_current(generation)) co_return;
    }
    state_.recovering = false;
    Q_EMIT changed();
}

}  // namespace quillomar::app
