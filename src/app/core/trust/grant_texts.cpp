#include "app/core/trust/grant_texts.h"

#include <QDateTime>
#include <QUrl>
#include <algorithm>
#include <array>
#include <utility>

#include "app/core/account/service_error_text.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

constexpr Text kNone{u"Not requested", u"未申请", u"未申請"};
constexpr Text kNoneText{
    u"This device has not requested remote-control permission yet. The account owner approves the request with the account's verification code; then this device can control the account's hosts.",
    u"本设备尚未申请远控权限。申请后由账号所有者用账号动态码批准，签发后即可远控本账号下的主机。",
    u"本裝置尚未申請遠端控制權限。申請後由帳號擁有者以帳號的驗證碼核准，簽發後即可遠端控制本帳號下的主機。"};
constexpr Text kPending{u"Waiting for approval", u"待批准", u"待核准"};
constexpr Text kPendingText{
    u"The request is with the account owner. Approving it takes the account's verification code.",
    u"申请已提交，等待账号所有者批准。批准使用登录账号绑定的动态码（不是密钥机操作员码）。",
    u"申請已送出，等待帳號擁有者核准。核准時請輸入登入帳號的驗證碼。"};
constexpr Text kApproved{u"Waiting to be issued", u"等待签发", u"等待簽發"};
constexpr Text kApprovedText{
    u"The account has approved, and the signing service is issuing the permission. This usually takes less than a minute.",
    u"账号已批准，正在等待密钥机签发并应用到签名机快照（通常 60 秒内生效）。",
    u"帳號已核准，正在等待簽發服務簽發授權（通常 60 秒內生效）。"};
constexpr Text kActive{u"Authorized", u"已授权", u"已授權"};
constexpr Text kActiveText{
    u"This device has remote-control permission. Each host checks it against the signed trust snapshot of the account.",
    u"本设备已获得远控权限；实际连接权限以被控主机验签的签名机快照为准。",
    u"本裝置已取得遠端控制權限；每台主機都會依帳號簽署的信任快照進行確認。"};
constexpr Text kRejected{u"Rejected", u"已拒绝", u"已拒絕"};
constexpr Text kRejectedByOwner{
    u"The account owner rejected the request; no permission was granted. You can request it again.",
    u"该申请已被账号所有者拒绝，未授予任何权限。可重新申请。",
    u"該申請已被帳號擁有者拒絕，未授予任何權限。可重新申請。"};
constexpr Text kRejectedBySigner{
    u"The signing service rejected this issuance; no permission was granted. Refresh and apply again, or contact your administrator.",
    u"签名机拒绝了本次签发，未授予任何权限。可刷新后重新申请，或联系管理员。",
    u"簽發服務拒絕了本次簽發，未授予任何權限。可重新整理後重新申請，或聯絡管理員。"};
constexpr Text kRejectedAsGovernance{
    u"Rejected: this device uses legacy account authorization and cannot also hold device authorization. Its host scope is managed by the account owner in the portal.",
    u"已拒绝：本设备使用旧式账号授权，不能同时持有设备授权；其可控制的主机范围由账号所有者在门户管理。",
    u"已拒絕：本裝置使用舊式帳號授權，不能同時持有裝置授權；其可控制的主機範圍由帳號擁有者在入口網站管理。"};
constexpr Text kExpired{u"Expired", u"已过期", u"已過期"};
constexpr Text kExpiredText{
    u"Nobody approved the request in time; no permission was granted. You can request it again.",
    u"该申请未在有效期内批准，未授予任何权限。可重新申请。",
    u"該申請未在有效期限內核准，未授予任何權限。可重新申請。"};
constexpr Text kUnknown{u"Unknown state", u"状态未知", u"狀態不明"};
constexpr Text kUnknownText{
    u"The account service gave a state that this app does not know. Nothing on this device is trusted because of it.",
    u"服务端返回了无法识别的状态；本地不会据此执行任何信任动作。",
    u"伺服器傳回了無法識別的狀態；本機不會據此執行任何信任動作。"};

constexpr Text kAnotherAccount{u"Not this account's key", u"非本账号密钥", u"非本帳號金鑰"};
constexpr Text kAnotherAccountText{
    u"This device's controller key was not created for your account, so your account can give it no permission. Choose \"Create a new key and request again\": the old key is put aside, a new controller key is created on this device and requested, and an account owner or admin approves it.",
    u"本机控制端密钥不是为你的账号生成的，因此你的账号不能为它授权。可点「生成新密钥并重新申请」：旧密钥移到备份，本机生成新的控制端密钥并提交申请，由账号所有者或管理员批准。",
    u"本機控制端金鑰不是為你的帳號產生的，因此你的帳號無法為它授權。可點「產生新金鑰並重新申請」：舊金鑰移到備份，本機產生新的控制端金鑰並送出申請，由帳號擁有者或管理員核准。"};

constexpr Text kRevoked{u"Revoked", u"已撤销", u"已撤銷"};
constexpr Text kRevokedText{
    u"This device's permission was revoked, and this key cannot request again (a revocation can mean the device was lost). If the device is still in your hands, choose \"Create a new key and request again\": the old key is retired, a new controller key is created on this device and requested, and an account owner or admin approves it on the Device grants page of the portal at %1.",
    u"本设备的授权已被撤销，这把密钥不能再申请（撤销可能意味着设备丢失）。如本设备仍在你手中，可点「生成新密钥并重新申请」：旧密钥作废，本机生成新的控制端密钥并提交申请，需要账号所有者或管理员在门户 %1 的「设备授权」页批准。",
    u"本裝置的授權已被撤銷，這把金鑰不能再申請（撤銷可能代表裝置遺失）。如本裝置仍在你手上，可點「產生新金鑰並重新申請」：舊金鑰作廢，本機產生新的控制端金鑰並送出申請，需要帳號擁有者或管理員在入口網站 %1 的「裝置授權」頁核准。"};
constexpr Text kRevokedTextForAdmins{
    u"This device's permission was revoked, and this key cannot request again (a revocation can mean the device was lost). If the device is still in your hands, choose \"Create a new key and request again\": the old key is retired, a new controller key is created on this device and requested; then approve it on the Device grants page of the portal at %1, or on this page if your account has an authenticator.",
    u"本设备的授权已被撤销，这把密钥不能再申请（撤销可能意味着设备丢失）。如本设备仍在你手中，可点「生成新密钥并重新申请」：旧密钥作废，本机生成新的控制端密钥并提交申请；之后在门户 %1 的「设备授权」页批准，或在已绑定账号动态码时于本页批准。",
    u"本裝置的授權已被撤銷，這把金鑰不能再申請（撤銷可能代表裝置遺失）。如本裝置仍在你手上，可點「產生新金鑰並重新申請」：舊金鑰作廢，本機產生新的控制端金鑰並送出申請；之後在入口網站 %1 的「裝置授權」頁核准，或在帳號已設定驗證器時於本頁核准。"};

constexpr Text kExpiring{u"Expiring soon", u"即将到期", u"即將到期"};
constexpr Text kExpiringText{
    u"This device's remote-control permission expires on %1. It cannot be renewed early: once it has expired, request it again on this page and the account owner approves it (portal %2, Device grants page).",
    u"本设备的远控权限将于 %1 到期,到期前不能提前续期。到期后可在本页「重新申请」,由账号所有者批准(门户 %2 的「设备授权」页)。",
    u"本裝置的遠端控制權限將於 %1 到期，到期前無法提前續期。到期後可在本頁「重新申請」，由帳號擁有者核准（入口網站 %2 的「裝置授權」頁）。"};
constexpr Text kLapsed{u"Permission expired", u"授权已到期", u"授權已到期"};
constexpr Text kLapsedText{
    u"This device's remote-control permission expired on %1. Request it again and the account owner approves it (portal %2, Device grants page).",
    u"本设备的远控权限已于 %1 到期。可点「重新申请」,由账号所有者批准(门户 %2 的「设备授权」页)。",
    u"本裝置的遠端控制權限已於 %1 到期。可點「重新申請」，由帳號擁有者核准（入口網站 %2 的「裝置授權」頁）。"};

constexpr Text kLegacy{u"Legacy authorization", u"旧式账号授权", u"舊式帳號授權"};
constexpr Text kLegacyUnknownScope{
    u"This device uses legacy account authorization. Check the portal for which hosts it can control; if it cannot reach a host, its authorization needs to be migrated.",
    u"本设备使用旧式账号授权，可控制的主机范围请在门户查看；若连不上某台主机，需要迁移授权。",
    u"本裝置使用舊式帳號授權，可控制的主機範圍請在入口網站查看；若連不上某台主機，需要遷移授權。"};
constexpr Text kLegacyAllHosts{u"This device uses legacy account authorization and can control all hosts.",
                               u"本设备使用旧式账号授权，可控制全部主机。",
                               u"本裝置使用舊式帳號授權，可控制全部主機。"};
constexpr Text kListSeparator{u", ", u"、", u"、"};
constexpr Text kLegacyHosts{
    u"This device uses legacy account authorization and can only control: %1. To reach any other host, its authorization needs to be migrated.",
    u"本设备使用旧式账号授权，只能控制：%1。若要连接其他主机，需要迁移授权。",
    u"本裝置使用舊式帳號授權，只能控制：%1。若要連線到其他主機，需要遷移授權。"};

constexpr Text kGovernanceError{
    u"This device uses legacy account authorization and cannot request device authorization. Check the portal for which hosts it can control.",
    u"本设备使用旧式账号授权，不能再申请设备授权；可控制的主机范围请在门户查看。",
    u"本裝置使用舊式帳號授權，不能再申請裝置授權；可控制的主機範圍請在入口網站查看。"};
constexpr Text kSigningRejected{
    u"The signing service rejected this issuance. Refresh and try again, or contact your administrator.",
    u"签名机拒绝了本次签发，请刷新后重试或联系管理员。",
    u"簽發服務拒絕了本次簽發，請重新整理後重試或聯絡管理員。"};
constexpr Text kInvalidContext{u"This device's request no longer matches its state. Refresh and try again.",
                               u"此设备的授权请求与当前状态不一致，请刷新后重试。",
                               u"此裝置的授權請求與目前狀態不一致，請重新整理後重試。"};
constexpr Text kKeyMachineRejected{u"The signing service rejected this issuance%1.",
                                   u"密钥机拒绝了本次签发%1。", u"簽發服務拒絕了本次簽發%1。"};
constexpr Text kNotAvailable{u"The signing service is not available right now. Try again later%1.",
                             u"签发服务暂不可用，请稍后重试%1。", u"簽發服務暫時無法使用，請稍後重試%1。"};
constexpr Text kFailed{u"That did not work: %1", u"操作失败：%1", u"操作失敗：%1"};
constexpr Text kInBrackets{u" (%1)", u"（%1）", u"（%1）"};
constexpr Text kReason{u" (reason: %1)", u"（原因：%1）", u"（原因：%1）"};

constexpr Text kWrongCode{
    u"That verification code is not valid. Enter the code of the account you are signed in with.",
    u"账号动态码无效。请输入登录账号绑定的动态码（不是密钥机操作员码）。",
    u"驗證碼無效。請輸入登入帳號的驗證碼。"};
constexpr Text kAlreadyActive{u"This device is authorized already; there is no need to request it again.",
                              u"此设备已授权，无需重复申请。", u"此裝置已授權，無需重複申請。"};
constexpr Text kSessionOver{u"Your session has expired. Please sign in again.",
                            u"账号会话已失效，请重新登录。", u"帳號工作階段已失效，請重新登入。"};
constexpr Text kNotEnabled{u"Device permissions are not enabled yet. Try again later.",
                           u"设备授权尚未启用，请稍后再试。", u"裝置授權尚未啟用，請稍後再試。"};
constexpr Text kSignedOutElsewhere{
    u"You are no longer signed in, perhaps because you signed out on another device. Sign out here, then sign in again.",
    u"登录已失效（可能已在其他设备上退出登录），请退出后重新登录。",
    u"登入已失效（可能已在其他裝置上登出），請登出後重新登入。"};
constexpr Text kQuotaExceeded{
    u"The account has no device permission left. Get more in the portal or revoke unused devices there, then try again.",
    u"设备授权配额已满，请在门户扩容或撤销闲置设备后再试。",
    u"裝置授權配額已滿，請在入口網站擴充或撤銷閒置裝置後再試。"};
constexpr Text kAdminNeeded{u"An account owner or admin has to approve it in the portal.",
                            u"需要账号所有者或管理员在门户批准。", u"需要帳號擁有者或管理員在入口網站核准。"};
constexpr Text kNeedsRebind{
    u"The account's authenticator has to be set up again. Do that in the portal first.",
    u"账号动态码需要重新绑定，请先在门户完成绑定。", u"帳號的驗證器需要重新綁定，請先在入口網站完成綁定。"};
constexpr Text kCodesLocked{u"Too many attempts. Verification codes are locked for now.",
                            u"尝试次数过多，动态码校验已暂时锁定。", u"嘗試次數過多，驗證已暫時鎖定。"};
constexpr Text kRequestExpired{u"This request has expired. Request it again.", u"该申请已过期，请重新申请。",
                               u"該申請已過期，請重新申請。"};
constexpr Text kRequestChanged{u"The state of the request has changed. Refresh and try again.",
                               u"申请状态已变化，请刷新后再试。", u"申請狀態已變更，請重新整理後再試。"};
constexpr Text kSigningBusy{u"The signing service is busy. Try again later.", u"签发通道忙，请稍后重试。",
                            u"簽發通道忙碌中，請稍後重試。"};
constexpr Text kRequestedAlready{u"The same request is being handled already. Refresh to see it.",
                                 u"已有相同申请在处理中，请刷新。", u"已有相同申請在處理中，請重新整理。"};
constexpr Text kProofRefused{u"The proof that this device holds its key was not accepted. Try again.",
                             u"设备持有证明校验失败，请重试。", u"裝置持有證明驗證失敗，請重試。"};
constexpr Text kWrongProofAsked{
    u"The account service asked this device to sign something unexpected, so nothing was sent.",
    u"服务端返回的签名消息与本机不一致，已中止提交。", u"伺服器傳回的簽章訊息與本機不一致，已中止送出。"};
constexpr Text kNoKey{u"Create a controller key first.", u"请先生成控制端密钥。", u"請先產生控制端金鑰。"};
constexpr Text kKeyOfAnother{u"This device's controller key belongs to another account.",
                             u"本机控制端密钥属于其它账号。", u"本機控制端金鑰屬於其他帳號。"};
constexpr Text kNotFound{u"The request was not found. Refresh to see its current state.",
                         u"找不到该申请，请刷新。", u"找不到該申請，請重新整理。"};

constexpr auto kErrors = std::to_array<std::pair<std::string_view, Text>>({
    {"device_key_is_governance_controller", kGovernanceError},
    {"missing_configuration", kNotEnabled},
    {"session_expired", kSignedOutElsewhere},
    {"already_active", kAlreadyActive},
    {"already_authorized", kAlreadyActive},
    {"quota_exceeded", kQuotaExceeded},
    {"tenant_admin_required", kAdminNeeded},
    {"invalid_totp_code", kWrongCode},
    {"totp_step_up_required", kWrongCode},
    {"totp_code_replayed", kWrongCode},
    {"totp_invalid", kWrongCode},
    {"totp_needs_rebind", kNeedsRebind},
    {"totp_locked", kCodesLocked},
    {"device_grant_request_expired", kRequestExpired},
    {"device_grant_request_not_pending", kRequestChanged},
    {"device_grant_delivery_locked", kSigningBusy},
    {"device_grant_request_conflict", kRequestedAlready},
    {"invalid_device_pop", kProofRefused},
    {"device_pop_mismatch", kWrongProofAsked},
    {"no_controller_key", kNoKey},
    {"account_mismatch", kKeyOfAnother},
    {"token_expired", kSessionOver},
    {"jwt_expired", kSessionOver},
    {"unauthorized", kSessionOver},
    {"http_401", kSessionOver},
    {"not_found", kNotFound},
    {"unexpected", kServiceSilent},
    {"network_timeout", kServiceSilent},
    {"invalid_response", kServiceFailed},
    {"server_error", kServiceFailed},
});

constexpr Text kSignerApplied{u"Issued: this device's permission is in force.",
                              u"已签发：签名机已应用本设备授权。", u"已簽發：本裝置的授權已生效。"};
constexpr Text kPendingApply{u"Approved: the signing service has yet to issue the permission.",
                             u"已批准：等待密钥机签发并应用到快照。", u"已核准：等待簽發服務簽發授權。"};
constexpr Text kRequestRejected{u"The request was rejected.", u"已拒绝该申请。", u"已拒絕該申請。"};

QString remark(const Text& brackets, const QString& text) {
    return text.isEmpty() ? text : LocalizedText(brackets, {text}).to_string();
}

LocalizedText rejection_text(const std::optional<DeviceGrant>& grant) {
    switch (grant ? grant_reject_reason(*grant) : DeviceGrantRejectReason::Owner) {
        case DeviceGrantRejectReason::Signer: return kRejectedBySigner;
        case DeviceGrantRejectReason::GovernanceController: return kRejectedAsGovernance;
        case DeviceGrantRejectReason::Owner: return kRejectedByOwner;
    }
    std::unreachable();
}

LocalizedText legacy_scope_text(const std::optional<HostAccessScope>& scope) {
    if (!scope || (!scope->all_hosts && scope->hosts.empty())) return kLegacyUnknownScope;
    if (scope->all_hosts) return kLegacyAllHosts;
    QStringList names;
    for (const auto& host : scope->hosts)
        names << QString::fromStdString(host.label.value_or(host.display_id.value_or(host.host_id)));
    return {kLegacyHosts, {names.join(LocalizedText(kListSeparator).to_string())}};
}

}  // namespace

GrantStatusView grant_status_view(State state, const std::optional<DeviceGrant>& grant,
                                  const std::optional<HostAccessScope>& scope, bool account_admin,
                                  base::UtcTime now) {
    if (state == State::Governance) {
        return {kLegacy, legacy_scope_text(scope),
                scope && scope->all_hosts ? Tone::Positive : Tone::Caution};
    }
    const GrantExpiry expiry = grant_expiry_of(grant, now);
    const QStringList end{format_local_date_time_minutes(expiry.not_after), portal_host_name()};
    if (expiry.kind == GrantExpiryKind::Expiring) return {kExpiring, {kExpiringText, end}, Tone::Caution};
    if (expiry.kind == GrantExpiryKind::Lapsed) return {kLapsed, {kLapsedText, end}, Tone::Negative};
    switch (state) {
        case State::None: return {kNone, kNoneText, Tone::Neutral};
        case State::Pending: return {kPending, kPendingText, Tone::Caution};
        case State::Approved: return {kApproved, kApprovedText, Tone::Accent};
        case State::Active: return {kActive, kActiveText, Tone::Positive};
        case State::Rejected: return {kRejected, rejection_text(grant), Tone::Negative};
        case State::Expired: return {kExpired, kExpiredText, Tone::Caution};
        case State::AnotherAccount: return {kAnotherAccount, kAnotherAccountText, Tone::Caution};
        case State::Revoked:
            return {kRevoked,
                    {account_admin ? kRevokedTextForAdmins : kRevokedText, {portal_host_name()}},
                    Tone::Negative};
        case State::Governance:
        case State::Unknown: break;
    }
    return {kUnknown, kUnknownText, Tone::Neutral};
}

LocalizedText grant_error_text(const GrantActionError& error) {
    const std::string reason = error.reason.value_or("");
    const QString why = QString::fromStdString(reason.empty() ? error.message : reason);
    if (reason == "missing_configuration") return grant_error_text({.code = reason});
    if (error.code == "signing_rejected" || error.code == "device_grant_delivery_rejected") {
        if (why == u"delivery_rejected") return kSigningRejected;
        if (why == u"build_invalid_context") return kInvalidContext;
        return {kKeyMachineRejected, {remark(kInBrackets, why)}};
    }
    if (error.is_signer_unavailable()) return {kNotAvailable, {remark(kReason, why)}};
    const auto* const known =
        std::ranges::find(kErrors, error.code, &std::pair<std::string_view, Text>::first);
    if (known != kErrors.end()) return known->second;
    if (error.message.empty() && error.code.starts_with("http_")) return kServiceFailed;
    const QString what = QString::fromStdString(error.message.empty() ? error.code : error.message);
    return {kFailed, {what + remark(kInBrackets, QString::fromStdString(reason))}};
}

LocalizedText approval_status_text(std::string_view status) {
    if (status == "APPROVED_SIGNER_APPLIED") return kSignerApplied;
    if (status == "APPROVED_PENDING_APPLY") return kPendingApply;
    return status == "REJECTED" ? LocalizedText(kRequestRejected) : LocalizedText();
}

QString format_local_date_time_minutes(base::UtcTime time) {
    const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
    return QDateTime::fromMSecsSinceEpoch(milliseconds).toString(u"yyyy-MM-dd HH:mm");
}

QString portal_host_name() {
    return QUrl(QString::fromStdString(std::string(platform::kPortalOrigin))).host();
}

}  // namespace quillomar::app
