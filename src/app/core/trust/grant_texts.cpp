#include "app/core/trust/grant_texts.h"

#include <QDateTime>
#include <QUrl>
#include <algorithm>
#include <array>

#include "platform/deployment.h"

namespace quillomar::app {
namespace {

using State = DeviceGrantState;

// What stands in Chinese alone is the same in all languages.

constexpr Text kNone{u"未申请"};
constexpr Text kNoneText{
    u"本设备尚未申请远控权限。申请后由账号所有者用账号动态码批准，签发后即可远控本账号下的主机。"};
constexpr Text kPending{u"待批准"};
constexpr Text kPendingText{
    u"申请已提交，等待账号所有者批准。批准使用登录账号绑定的动态码（不是密钥机操作员码）。"};
constexpr Text kApproved{u"等待签发"};
constexpr Text kApprovedText{u"账号已批准，正在等待密钥机签发并应用到签名机快照（通常 60 秒内生效）。"};
constexpr Text kActive{u"已授权"};
constexpr Text kActiveText{u"本设备已获得远控权限；实际连接权限以被控主机验签的签名机快照为准。"};
constexpr Text kRejected{u"已拒绝"};
constexpr Text kRejectedByOwner{u"该申请已被账号所有者拒绝，未授予任何权限。可重新申请。"};
constexpr Text kRejectedBySigner{
    u"The signing service rejected this issuance; no permission was granted. Refresh and apply again, or contact your administrator.",
    u"签名机拒绝了本次签发，未授予任何权限。可刷新后重新申请，或联系管理员。",
    u"簽名機拒絕了本次簽發，未授予任何權限。可重新整理後重新申請，或聯絡管理員。"};
constexpr Text kRejectedAsGovernance{
    u"Rejected: this device uses legacy account authorization and cannot also hold device authorization. Its host scope is managed by the account owner in the portal.",
    u"已拒绝：本设备使用旧式账号授权，不能同时持有设备授权；其可控制的主机范围由账号所有者在门户管理。",
    u"已拒絕：本裝置使用舊式帳號授權，不能同時持有裝置授權；其可控制的主機範圍由帳號擁有者在入口網站管理。"};
constexpr Text kExpired{u"已过期"};
constexpr Text kExpiredText{u"该申请未在有效期内批准，未授予任何权限。可重新申请。"};
constexpr Text kUnknown{u"状态未知"};
constexpr Text kUnknownText{u"服务端返回了无法识别的状态；本地不会据此执行任何信任动作。"};

constexpr Text kRevoked{u"已撤销"};
constexpr Text kRevokedText{
    u"This device's permission was revoked, and this key cannot request again (a revocation can mean the device was lost). If the device is still in your hands, choose \"Create a new key and request again\": the old key is retired, a new controller key is created on this device and requested, and an account owner or admin approves it on the Device grants page of the portal at %1.",
    u"本设备的授权已被撤销，这把密钥不能再申请（撤销可能意味着设备丢失）。如本设备仍在你手中，可点「生成新密钥并重新申请」：旧密钥作废，本机生成新的控制端密钥并提交申请，需要账号所有者或管理员在门户 %1 的「设备授权」页批准。",
    u"本裝置的授權已被撤銷，這把金鑰不能再申請（撤銷可能代表裝置遺失）。如本裝置仍在你手上，可點「產生新金鑰並重新申請」：舊金鑰作廢，本機產生新的控制端金鑰並送出申請，需要帳號擁有者或管理員在入口網站 %1 的「裝置授權」頁核准。"};
constexpr Text kRevokedTextForAdmins{
    u"This device's permission was revoked, and this key cannot request again (a revocation can mean the device was lost). If the device is still in your hands, choose \"Create a new key and request again\": the old key is retired, a new controller key is created on this device and requested; then approve it on the Device grants page of the portal at %1, or on this page if your account has a one-time code set up.",
    u"本设备的授权已被撤销，这把密钥不能再申请（撤销可能意味着设备丢失）。如本设备仍在你手中，可点「生成新密钥并重新申请」：旧密钥作废，本机生成新的控制端密钥并提交申请；之后在门户 %1 的「设备授权」页批准，或在已绑定账号动态码时于本页批准。",
    u"本裝置的授權已被撤銷，這把金鑰不能再申請（撤銷可能代表裝置遺失）。如本裝置仍在你手上，可點「產生新金鑰並重新申請」：舊金鑰作廢，本機產生新的控制端金鑰並送出申請；之後在入口網站 %1 的「裝置授權」頁核准，或在已綁定帳號動態碼時於本頁核准。"};

constexpr Text kExpiring{u"Expiring soon", u"即将到期", u"即將到期"};
constexpr Text kExpiringText{
    u"This device's remote-control permission expires on %1. It cannot be renewed early: once it has expired, request it again on this page and the account owner approves it (portal %2, Device grants page).",
    u"本设备的远控权限将于 %1 到期,到期前不能提前续期。到期后可在本页「重新申请」,由账号所有者批准(门户 %2 的「设备授权」页)。",
    u"本裝置的遠端控制權限將於 %1 到期,到期前無法提前續期。到期後可在本頁「重新申請」,由帳號擁有者核准(入口網站 %2 的「裝置授權」頁)。"};
constexpr Text kLapsed{u"Permission expired", u"授权已到期", u"授權已到期"};
constexpr Text kLapsedText{
    u"This device's remote-control permission expired on %1. Request it again and the account owner approves it (portal %2, Device grants page).",
    u"本设备的远控权限已于 %1 到期。可点「重新申请」,由账号所有者批准(门户 %2 的「设备授权」页)。",
    u"本裝置的遠端控制權限已於 %1 到期。可點「重新申請」,由帳號擁有者核准(入口網站 %2 的「裝置授權」頁)。"};

constexpr Text kLegacy{u"Legacy authorization", u"旧式账号授权", u"舊式帳號授權"};
constexpr Text kLegacyUnknownScope{
    u"This device uses legacy account authorization. Check the portal for which hosts it can control; if it cannot reach a host, its authorization needs to be migrated.",
    u"本设备使用旧式账号授权，可控制的主机范围请在门户查看；若连不上某台主机，需要迁移授权。",
    u"本裝置使用舊式帳號授權，可控制的主機範圍請在入口網站查看；若連不上某台主機，需要遷移授權。"};
constexpr Text kLegacyAllHosts{u"This device uses legacy account authorization and can control all hosts.",
                               u"本设备使用旧式账号授权，可控制全部主机。",
                               u"本裝置使用舊式帳號授權，可控制全部主機。"};
constexpr Text kLegacyHosts{
    u"This device uses legacy account authorization and can only control: %1. To reach any other host, its authorization needs to be migrated.",
    u"本设备使用旧式账号授权，只能控制：%1。若要连接其他主机，需要迁移授权。",
    u"本裝置使用舊式帳號授權，只能控制：%1。若要連線其他主機，需要遷移授權。"};

constexpr Text kGovernanceError{
    u"This device uses legacy account authorization and cannot request device authorization. Check the portal for which hosts it can control.",
    u"本设备使用旧式账号授权，不能再申请设备授权；可控制的主机范围请在门户查看。",
    u"本裝置使用舊式帳號授權，不能再申請裝置授權；可控制的主機範圍請在入口網站查看。"};
constexpr Text kSigningRejected{
    u"The signing service rejected this issuance. Refresh and try again, or contact your administrator.",
    u"签名机拒绝了本次签发，请刷新后重试或联系管理员。",
    u"簽名機拒絕了本次簽發，請重新整理後重試或聯絡管理員。"};
constexpr Text kInvalidContext{u"此设备的授权请求与当前状态不一致，请刷新后重试。"};
constexpr Text kKeyMachineRejected{u"密钥机拒绝了本次签发%1。"};
constexpr Text kNotAvailable{u"签发服务暂不可用，请稍后重试%1。"};
constexpr Text kFailed{u"操作失败：%1"};

constexpr Text kWrongCode{u"账号动态码无效。请输入登录账号绑定的动态码（不是密钥机操作员码）。"};
constexpr Text kAlreadyActive{u"此设备已授权，无需重复申请。"};
constexpr Text kSessionOver{u"账号会话已失效，请重新登录。"};
constexpr auto kErrors = std::to_array<std::pair<std::string_view, Text>>({
    {"device_key_is_governance_controller", kGovernanceError},
    {"missing_configuration", Text{u"设备授权尚未启用，请稍后再试。"}},
    {"session_expired", Text{u"登录已失效（可能已在其他设备上退出登录），请退出后重新登录。"}},
    {"already_active", kAlreadyActive},
    {"already_authorized", kAlreadyActive},
    {"quota_exceeded", Text{u"设备授权配额已满，请在门户扩容或撤销闲置设备后再试。"}},
    {"tenant_admin_required", Text{u"需要账号所有者或管理员在门户批准。"}},
    {"invalid_totp_code", kWrongCode},
    {"totp_step_up_required", kWrongCode},
    {"totp_code_replayed", kWrongCode},
    {"totp_invalid", kWrongCode},
    {"totp_needs_rebind", Text{u"账号动态码需要重新绑定，请先在门户完成绑定。"}},
    {"totp_locked", Text{u"尝试次数过多，动态码校验已暂时锁定。"}},
    {"device_grant_request_expired", Text{u"该申请已过期，请重新申请。"}},
    {"device_grant_request_not_pending", Text{u"申请状态已变化，请刷新后再试。"}},
    {"device_grant_delivery_locked", Text{u"签发通道忙，请稍后重试。"}},
    {"device_grant_request_conflict", Text{u"已有相同申请在处理中，请刷新。"}},
    {"invalid_device_pop", Text{u"设备持有证明校验失败，请重试。"}},
    {"device_pop_mismatch", Text{u"服务端返回的签名消息与本机不一致，已中止提交。"}},
    {"no_controller_key", Text{u"请先生成控制端密钥。"}},
    {"account_mismatch", Text{u"本机控制端密钥属于其它账号。"}},
    {"token_expired", kSessionOver},
    {"jwt_expired", kSessionOver},
    {"unauthorized", kSessionOver},
    {"http_401", kSessionOver},
    {"not_found", Text{u"找不到该申请，请刷新。"}},
});

constexpr Text kSignerApplied{u"已签发：签名机已应用本设备授权。"};
constexpr Text kPendingApply{u"已批准：等待密钥机签发并应用到快照。"};
constexpr Text kRequestRejected{u"已拒绝该申请。"};

bool is_any(std::string_view code, std::initializer_list<std::string_view> codes) {
    return std::ranges::find(codes, code) != codes.end();
}

QString in_brackets(const QString& text) { return text.isEmpty() ? text : QString("（%1）").arg(text); }

Words rejection_text(const std::optional<DeviceGrant>& grant) {
    switch (grant ? grant_reject_reason(*grant) : DeviceGrantRejectReason::Owner) {
        case DeviceGrantRejectReason::Signer: return kRejectedBySigner;
        case DeviceGrantRejectReason::GovernanceController: return kRejectedAsGovernance;
        default: return kRejectedByOwner;
    }
}

Words legacy_scope_text(const std::optional<HostAccessScope>& scope) {
    if (!scope || (!scope->all_hosts && scope->hosts.empty())) return kLegacyUnknownScope;
    if (scope->all_hosts) return kLegacyAllHosts;
    QStringList names;
    for (const auto& host : scope->hosts)
        names << QString::fromStdString(host.label.value_or(host.display_id.value_or(host.host_id)));
    return {kLegacyHosts, {names.join(language() == Language::English ? u", " : u"、")}};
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
        case State::Revoked:
            return {kRevoked,
                    {account_admin ? kRevokedTextForAdmins : kRevokedText, {portal_host_name()}},
                    Tone::Negative};
        default: return {kUnknown, kUnknownText, Tone::Neutral};
    }
}

Words grant_error_text(const GrantActionError& error) {
    const std::string reason = error.reason.value_or("");
    const QString why = QString::fromStdString(reason.empty() ? error.message : reason);
    if (reason == "missing_configuration") return grant_error_text({.code = reason});
    if (is_any(error.code, {"signing_rejected", "device_grant_delivery_rejected"})) {
        if (why == u"delivery_rejected") return kSigningRejected;
        if (why == u"build_invalid_context") return kInvalidContext;
        return {kKeyMachineRejected, {in_brackets(why)}};
    }
    if (is_any(error.code, {"delivery_unavailable", "signer_unavailable", "service_unavailable", "http_503"}))
        return {kNotAvailable, {in_brackets(why.isEmpty() ? why : QString("原因：") + why)}};
    const auto* const known =
        std::ranges::find(kErrors, error.code, &std::pair<std::string_view, Text>::first);
    if (known != kErrors.end()) return known->second;
    const QString what = QString::fromStdString(error.message.empty() ? error.code : error.message);
    return {kFailed, {what + in_brackets(QString::fromStdString(reason))}};
}

Words approval_status_text(std::string_view status) {
    if (status == "APPROVED_SIGNER_APPLIED") return kSignerApplied;
    if (status == "APPROVED_PENDING_APPLY") return kPendingApply;
    return status == "REJECTED" ? Words(kRequestRejected) : Words();
}

QString format_local_date_time_minutes(base::UtcTime time) {
    const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
    return QDateTime::fromMSecsSinceEpoch(milliseconds).toString(u"yyyy-MM-dd HH:mm");
}

QString portal_host_name() {
    return QUrl(QString::fromStdString(std::string(platform::kPortalOrigin))).host();
}

}  // namespace quillomar::app
