#include "app/core/hosting/host_texts.h"

#include <array>

#include "app/core/account/service_error_text.h"

namespace quillomar::app {
namespace {

constexpr Text kCodeNeeded{u"Not enabled — needs your verification code", u"未启用 — 需要你的验证码",
                           u"未啟用 — 需要你的驗證碼"};
constexpr Text kWrongCode{u"That code is not correct. Wait for a new code and try again.",
                          u"验证码不正确。请等待新的验证码后重试。",
                          u"驗證碼不正確。請等待新的驗證碼後再試一次。"};
constexpr Text kUsedCode{u"That code was already used. Wait for the next code.",
                         u"该验证码已被使用。请等待下一个验证码。",
                         u"該驗證碼已被使用。請等待下一個驗證碼。"};
constexpr Text kNoAuthenticator{u"Your account has no authenticator bound. Bind one in the web portal first.",
                                u"你的账号尚未绑定验证器。请先在网页门户中绑定。",
                                u"你的帳號尚未綁定驗證器。請先在入口網站中綁定。"};
constexpr Text kRebind{
    u"Your authenticator binding must be renewed first. Sign in to the web portal and bind your authenticator again, then retry.",
    u"需要先更新你的验证器绑定。请登录网页门户重新绑定验证器，然后重试。",
    u"需要先更新你的驗證器綁定。請登入入口網站重新綁定驗證器，然後再試一次。"};
constexpr Text kLocked{u"Too many wrong codes. Verification is locked for a while; try again later.",
                       u"验证码错误次数过多。验证已暂时锁定，请稍后再试。",
                       u"驗證碼錯誤次數過多。驗證已暫時鎖定，請稍後再試。"};
constexpr Text kNotConfirmed{
    u"This computer was added but is not authorized yet (the signing service did not confirm). It stays disabled — try again with a new code.",
    u"本机已添加，但尚未获得授权（签发服务未确认）。它将保持停用 — 请用新的验证码重试。",
    u"本機已新增，但尚未取得授權（簽發服務未確認）。它將保持停用 — 請用新的驗證碼再試一次。"};
constexpr Text kRejected{
    u"This computer was added, but the signing service refused to authorize it (%1). This is not a problem with your code; contact support.",
    u"本机已添加，但签发服务拒绝为其授权（%1）。这不是验证码的问题，请联系支持人员。",
    u"本機已新增，但簽發服務拒絕為其授權（%1）。這不是驗證碼的問題，請聯絡支援人員。"};
constexpr Text kNoAccountNumber{u"Your account cannot authorize computers yet. Contact support.",
                                u"你的账号暂时无法授权电脑。请联系支持人员。",
                                u"你的帳號暫時無法授權電腦。請聯絡支援人員。"};
constexpr Text kOtherAccount{
    u"This computer belongs to another account. Sign in with that account, or remove the computer from it first.",
    u"本机属于其他账号。请登录该账号，或先从该账号中移除本机。",
    u"本機屬於其他帳號。請登入該帳號，或先從該帳號中移除本機。"};
constexpr Text kQuotaExceeded{u"The account has reached its device limit. Contact your administrator.",
                              u"账号的设备数量已达上限。请联系管理员。",
                              u"帳號的裝置數量已達上限。請聯絡管理員。"};
constexpr Text kNotAdded{u"Could not add this computer: %1", u"无法添加本机：%1", u"無法新增本機：%1"};

constexpr Text kWayland{
    u"This computer can't be controlled, because its desktop (Wayland) doesn't allow it. Use GNOME or an X11 desktop instead.",
    u"本机无法被控制，因为当前桌面（Wayland）不允许。请改用 GNOME 或 X11 桌面。",
    u"本機無法被控制，因為目前的桌面（Wayland）不允許。請改用 GNOME 或 X11 桌面。"};
constexpr Text kWaylandOrX11{
    u"This computer can't be controlled, because its desktop (Wayland) doesn't allow it. Log out, select an X11 (Xorg) session on the login screen, and log in again.",
    u"本机无法被控制，因为当前桌面（Wayland）不允许。请注销，在登录界面选择 X11（Xorg）会话，然后重新登录。",
    u"本機無法被控制，因為目前的桌面（Wayland）不允許。請登出，在登入畫面選擇 X11（Xorg）工作階段，然後重新登入。"};
constexpr Text kGnome{
    u"While this computer's screen is locked, it can't be controlled. To reach it at any time, turn off the automatic screen lock in GNOME's settings.",
    u"本机锁屏期间无法被控制。如需随时连接，请在 GNOME 设置中关闭自动锁屏。",
    u"本機螢幕鎖定期間無法被控制。如需隨時連線，請在 GNOME 設定中關閉自動鎖定螢幕。"};
constexpr Text kGnomeOrX11{
    u"While this computer's screen is locked, it can't be controlled. To reach it at any time, turn off the automatic screen lock in GNOME's settings. You can also select an X11 (Xorg) session on the login screen.",
    u"本机锁屏期间无法被控制。如需随时连接，请在 GNOME 设置中关闭自动锁屏。也可以在登录界面选择 X11（Xorg）会话。",
    u"本機螢幕鎖定期間無法被控制。如需隨時連線，請在 GNOME 設定中關閉自動鎖定螢幕。也可以在登入畫面選擇 X11（Xorg）工作階段。"};
constexpr Text kLightLocker{
    u"While this computer's screen is locked, it can't be controlled, because light-locker locks it with the login screen. To reach it at any time, replace the package light-locker with xscreensaver, and log in again.",
    u"本机锁屏期间无法被控制，因为 light-locker 使用登录界面锁屏。如需随时连接，请用软件包 xscreensaver 替换 light-locker，然后重新登录。",
    u"本機螢幕鎖定期間無法被控制，因為 light-locker 使用登入畫面鎖定螢幕。如需隨時連線，請以套件 xscreensaver 取代 light-locker，然後重新登入。"};

struct RegistrationError {
    std::string_view code;
    Text text;
};
constexpr auto kRegistrationErrors = std::to_array<RegistrationError>({
    {"host_registration_totp_required", kCodeNeeded},
    {"invalid_totp_code", kWrongCode},
    {"totp_invalid", kWrongCode},
    {"totp_code_replayed", kUsedCode},
    {"totp_step_up_required", kNoAuthenticator},
    {"totp_needs_rebind", kRebind},
    {"totp_step_up_locked", kLocked},
    {"totp_locked", kLocked},
    {"host_enrollment_delivery_unavailable", kNotConfirmed},
    {"host_enrollment_delivery_locked", kNotConfirmed},
    {"host_enrollment_delivery_rejected", kRejected},
    {"account_number_unavailable", kNoAccountNumber},
    {"ownership_conflict", kOtherAccount},
    {"quota_exceeded", kQuotaExceeded},
});

}  // namespace

HostPermsState host_perms_state_of(const std::optional<HostPermissionProbe>& probe) {
    if (!probe || !probe->probed) return HostPermsState::Unknown;
    return probe->screen_granted && probe->input_granted ? HostPermsState::Ready : HostPermsState::Missing;
}

int missing_permissions(const std::optional<HostPermissionProbe>& probe) {
    if (!probe || !probe->probed) return 0;
    return (probe->screen_granted ? 0 : 1) + (probe->input_granted ? 0 : 2);
}

LocalizedText desktop_note(const HostPermissionProbe& probe) {
    if (!probe.probed) return {};
    if (!probe.screen_granted) return probe.x11_offered ? kWaylandOrX11 : kWayland;
    if (!probe.wayland) return probe.locks_with_login_screen ? LocalizedText(kLightLocker) : LocalizedText();
    return probe.x11_offered ? kGnomeOrX11 : kGnome;
}

bool is_heartbeat_stale(const HostRuntimeStatus& status, std::int64_t now_ms) {
    constexpr std::int64_t kOldestMs = 60'000, kFarthestAheadMs = 5'000;
    return now_ms - status.written_at_ms > kOldestMs || status.written_at_ms - now_ms > kFarthestAheadMs;
}

QString format_uptime(std::chrono::milliseconds uptime) {
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(uptime).count();
    const auto minutes = seconds / 60;
    if (minutes >= 60) return QString("%1h %2m").arg(minutes / 60).arg(minutes % 60);
    return QString("%1m %2s").arg(minutes).arg(seconds % 60);
}

QString short_technical_id(const QString& id) {
    constexpr qsizetype kMaxLength = 16;
    if (id.isEmpty()) return QStringLiteral("—");
    return id.size() <= kMaxLength ? id : id.left(8) + u'…' + id.right(4);
}

QStringList group_access_id(const QString& id) {
    QString digits = id;
    digits.removeIf([](QChar c) { return c.isSpace(); });
    return {digits.mid(0, 3), digits.mid(3, 3), digits.mid(6, 3)};
}

LocalizedText host_registration_error_text(const std::string& code) {
    const auto known = std::ranges::find(kRegistrationErrors, code, &RegistrationError::code);
    if (known == kRegistrationErrors.end())
        return {kNotAdded, {service_error_text(AccountApiError{.error = code}).to_string()}};
    return {known->text, {QString::fromStdString(code)}};
}

}  // namespace quillomar::app
