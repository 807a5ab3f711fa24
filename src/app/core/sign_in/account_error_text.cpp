#include "app/core/sign_in/account_error_text.h"

#include "app/core/account/service_error_text.h"
#include "client/bridge/account_records.h"

namespace quillomar::app {
namespace sign_in_text {

constexpr Text kInvalidMfa{u"The verification code is incorrect", u"动态验证码不正确", u"驗證碼不正確"};
constexpr Text kNeedsRebind{
    u"Your authenticator is no longer valid. Enter your password again, then scan the new code.",
    u"验证器已失效，请重新输入密码并扫码绑定。", u"驗證器已失效，請重新輸入密碼，然後掃描新的 QR 碼。"};
constexpr Text kAccountLocked{u"This account is locked or disabled", u"账号已锁定或停用",
                              u"帳號已鎖定或停用"};
constexpr Text kRecoveryEnded{
    u"The account recovery has ended (too many wrong codes, or it expired). Ask your administrator to reset your sign-in credentials again.",
    u"账号恢复已结束（验证码错误次数过多或已过期）。请联系管理员再次重置你的登录凭据。",
    u"帳號恢復已結束（驗證碼錯誤次數過多或已過期）。請聯絡管理員再次重設你的登入憑證。"};
constexpr Text kRecoveryFallbackLocked{
    u"Too many wrong codes were entered with the temporary password, so it can no longer continue the recovery. Continue on the page or device where you first set up the authenticator, or ask your administrator to reset your credentials again.",
    u"使用临时密码时验证码错误次数过多，无法再用它继续恢复。请在最初设置验证器的页面或设备上继续，或联系管理员再次重置你的凭据。",
    u"使用臨時密碼時驗證碼錯誤次數過多，無法再用它繼續恢復。請在最初設定驗證器的頁面或裝置上繼續，或聯絡管理員再次重設你的憑證。"};
constexpr Text kAttemptExpired{u"Your sign-in has expired. Please enter your password again.",
                               u"登录状态已过期，请重新输入密码", u"登入狀態已過期，請重新輸入密碼"};
constexpr Text kTooManyTries{u"Too many attempts. Please wait a moment and try again.",
                             u"尝试次数过多，请稍等片刻再试。", u"嘗試次數過多，請稍候再試。"};

}  // namespace sign_in_text

namespace {

constexpr Text kTooManyAttempts{
    u"Too many attempts. Wait a moment before trying again — the code itself is probably fine, and retyping it will not help.",
    u"尝试次数过多，请稍等片刻再试。验证码本身多半没有问题，重新输入也无济于事。",
    u"嘗試次數過多，請稍候再試。驗證碼本身多半沒有問題，重新輸入也無濟於事。"};
constexpr Text kRequestFailed{u"Sign-in request failed: %1", u"登录请求失败：%1", u"登入請求失敗：%1"};
constexpr Text kInvalidCredentials{u"Incorrect account or password", u"账号或密码错误", u"帳號或密碼錯誤"};
constexpr Text kForbidden{u"This account is not authorized", u"此账号未获授权", u"此帳號未獲授權"};
constexpr Text kOwnershipConflict{u"Device ownership conflict: %1", u"设备归属冲突：%1", u"裝置歸屬衝突：%1"};
constexpr Text kQuotaExceeded{u"You have reached the device limit", u"设备数量已达上限", u"裝置數量已達上限"};
constexpr Text kNotFound{u"The service address is unavailable", u"服务地址不可用", u"服務位址無法使用"};
constexpr Text kCustody{u"Controller security-key operation failed: %1", u"控制端安全密钥操作失败：%1",
                        u"控制端安全金鑰操作失敗：%1"};

}  // namespace

LocalizedText account_error_text(const client::bridge::AccountErrorInfo& error) {
    using Kind = client::bridge::AccountErrorKind;
    using namespace sign_in_text;
    const std::string& code = error.code;
    if (code == "too_many_attempts" || code == "too_many_requests") return kTooManyAttempts;
    if (code == "recovery_fallback_locked") return kRecoveryFallbackLocked;
    if (code == "recovery_resume_locked" || code == "recovery_expired" || code == "recovery_ended")
        return kRecoveryEnded;

    const QStringList message{QString::fromStdString(error.message)};
    if (code == "bridge_call_failed") return {kRequestFailed, message};  // the library couldn't be called
    switch (error.kind) {
        case Kind::InvalidCredentials: return kInvalidCredentials;
        case Kind::InvalidMfa: return kInvalidMfa;
        case Kind::AccountLockedOrDisabled: return kAccountLocked;
        case Kind::NetworkError: return kServiceSilent;
        case Kind::TokenExpired: return kSessionExpired;
        case Kind::Forbidden: return kForbidden;
        case Kind::OwnershipConflict: return {kOwnershipConflict, message};
        case Kind::QuotaExceeded: return kQuotaExceeded;
        case Kind::NotFound: return kNotFound;
        case Kind::ServerError:
        case Kind::DecodeError: return kServiceFailed;
        case Kind::ControllerCustody: return {kCustody, message};
    }
    return {};
}

}  // namespace quillomar::app
