#include "app/core/sign_in/passkey_error.h"

#include "app/core/account/required_update.h"
#include "app/core/account/service_error_text.h"
#include "app/core/sign_in/account_error_text.h"
#include "app/core/sign_in/refusal_kind.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace sign_in_text {

constexpr Text kCodeDoesNotMatch{u"That code does not match. Check it against the list above and try again.",
                                 u"恢复码不匹配。请对照上面的列表重新输入。",
                                 u"復原碼不相符。請對照上面的清單重新輸入。"};
constexpr Text kWindowExpired{
    u"The confirmation window has expired. Your passkey is enrolled and these recovery codes are valid — save them, then sign in again with your passkey.",
    u"确认时限已过。你的通行密钥已注册，这些恢复码仍然有效，请保存它们，然后用通行密钥重新登录。",
    u"確認時限已過。你的通行密鑰已註冊，這些復原碼仍然有效，請保存它們，然後用通行密鑰重新登入。"};

}  // namespace sign_in_text

namespace {

using Kind = PasskeyError::Kind;

// Signing in. %1 is the domain that the passkeys belong to.
constexpr Text kNoCredential{u"No passkey for Quillomar was found on this device.",
                             u"此设备上没有 Quillomar 的通行密钥。", u"此裝置上沒有 Quillomar 的通行密鑰。"};
constexpr Text kCancelled{u"Passkey sign-in was cancelled.", u"通行密钥登录已取消。",
                          u"通行密鑰登入已取消。"};
constexpr Text kInterrupted{u"Passkey sign-in was interrupted. Please try again.",
                            u"通行密钥验证被中断，请重试。", u"通行密鑰驗證被中斷，請重試。"};
constexpr Text kTimeout{u"The passkey prompt timed out. Please try again.", u"通行密钥验证超时，请重试。",
                        u"通行密鑰驗證逾時，請重試。"};
constexpr Text kUnavailable{u"Passkeys are not available on this device.", u"此设备不支持通行密钥。",
                            u"此裝置不支援通行密鑰。"};
constexpr Text kMismatch{
    u"This app build is not bound to %1, so the passkey cannot be used. Please reinstall the official release.",
    u"此应用版本未与 %1 绑定，无法使用通行密钥。请重新安装官方版本。",
    u"此應用程式版本未與 %1 繫結，無法使用通行密鑰。請重新安裝官方版本。"};
constexpr Text kRejected{u"The passkey was not accepted. Please try again.", u"通行密钥未被接受，请重试。",
                         u"通行密鑰未被接受，請再試一次。"};
constexpr Text kFailed{u"Passkey sign-in failed. Please try again.", u"通行密钥登录失败，请重试。",
                       u"通行密鑰登入失敗，請再試一次。"};

// Creating a passkey
constexpr Text kEnrolmentCancelled{u"Passkey creation was cancelled.", u"通行密钥创建已取消。",
                                   u"通行密鑰建立已取消。"};
constexpr Text kEnrolmentInterrupted{u"Passkey creation was interrupted. Please try again.",
                                     u"通行密钥创建被中断，请重试。", u"通行密鑰建立被中斷，請重試。"};
constexpr Text kEnrolmentTimeout{u"Passkey creation timed out. Please try again.",
                                 u"通行密钥创建超时，请重试。", u"通行密鑰建立逾時，請重試。"};
constexpr Text kEnrolmentUnavailable{
    u"This device cannot create a passkey (Android 9+ with Google Play services is required). Please enrol on a computer instead.",
    u"此设备无法创建通行密钥（需要 Android 9 及以上版本和 Google Play 服务）。请改在电脑上注册。",
    u"此裝置無法建立通行密鑰（需要 Android 9 以上版本和 Google Play 服務）。請改在電腦上註冊。"};
constexpr Text kEnrolmentMismatch{
    u"This app build is not bound to %1, so a passkey cannot be created. Please reinstall the official release.",
    u"此应用版本未与 %1 绑定，无法创建通行密钥。请重新安装官方版本。",
    u"此應用程式版本未與 %1 繫結，無法建立通行密鑰。請重新安裝官方版本。"};
constexpr Text kAlreadyRegistered{
    u"This device already holds a passkey for the account. Sign in with that passkey instead.",
    u"此设备已有该账号的通行密钥，请直接用它登录。", u"此裝置已有該帳號的通行密鑰，請直接用它登入。"};
constexpr Text kSetupNoLongerRequired{
    u"A passkey has already been enrolled for this account. Please sign in again.",
    u"此账号已注册通行密钥，请重新登录。", u"此帳號已註冊通行密鑰，請重新登入。"};
constexpr Text kEnrolmentWindowExpired{u"The enrolment window has expired. Please sign in again and retry.",
                                       u"注册时限已过，请重新登录后再试。",
                                       u"註冊時限已過，請重新登入後再試。"};
constexpr Text kEnrolmentRejected{u"Passkey enrolment was not accepted. Please try again.",
                                  u"通行密钥注册未被接受，请重试。", u"通行密鑰註冊未被接受，請再試一次。"};
constexpr Text kEnrolmentFailed{u"Passkey enrolment failed. Please try again.", u"通行密钥注册失败，请重试。",
                                u"通行密鑰註冊失敗，請再試一次。"};

constexpr std::pair<std::string_view, Kind> kRefusals[] = {
    {"client_version_unsupported", Kind::ClientVersionUnsupported},
    {"recovery_ended", Kind::RecoveryEnded},
    {"recovery_expired", Kind::RecoveryEnded},
    {"recovery_resume_locked", Kind::RecoveryEnded},
    {"passkey_setup_no_longer_required", Kind::SetupNoLongerRequired},
    {"passkey_already_registered", Kind::AlreadyRegistered},
    {"session_invalidated", Kind::SessionInvalidated},
    {"invalid_recovery_code", Kind::RecoveryCodeInvalid},
    {"invalid_recovery_ack", Kind::AckTokenExpired},
};

QStringList domain() { return {QString::fromUtf8(platform::kPasskeyDomain)}; }

}  // namespace

LocalizedText passkey_sign_in_error_text(const PasskeyError& error) {
    switch (error.kind) {
        case Kind::ClientVersionUnsupported: return kVersionNoLongerSupported;
        case Kind::NoCredential: return kNoCredential;
        case Kind::Cancelled: return kCancelled;
        case Kind::Interrupted: return kInterrupted;
        case Kind::Timeout: return kTimeout;
        case Kind::Unavailable:
        case Kind::ServerDisabled: return kUnavailable;
        case Kind::OriginMismatch:
        case Kind::RpIdMismatch: return {kMismatch, domain()};
        case Kind::AccountLocked: return sign_in_text::kAccountLocked;
        case Kind::Rejected:
        case Kind::TokenExpired:
        case Kind::RateLimited: return kRejected;
        case Kind::Network: return kServiceSilent;
        default: return kFailed;
    }
}

LocalizedText enrolment_error_text(const PasskeyError& error) {
    switch (error.kind) {
        case Kind::Cancelled: return kEnrolmentCancelled;
        case Kind::Interrupted: return kEnrolmentInterrupted;
        case Kind::Timeout: return kEnrolmentTimeout;
        case Kind::NoCredential:
        case Kind::Unavailable:
        case Kind::ServerDisabled: return kEnrolmentUnavailable;
        case Kind::OriginMismatch:
        case Kind::RpIdMismatch: return {kEnrolmentMismatch, domain()};
        case Kind::AlreadyRegistered: return kAlreadyRegistered;
        case Kind::SetupNoLongerRequired: return kSetupNoLongerRequired;
        case Kind::ClientVersionUnsupported: return kVersionNoLongerSupported;
        case Kind::TokenExpired:
        case Kind::SessionInvalidated: return kEnrolmentWindowExpired;
        case Kind::RecoveryEnded: return sign_in_text::kRecoveryEnded;
        case Kind::RecoveryCodeInvalid: return sign_in_text::kCodeDoesNotMatch;
        case Kind::AckTokenExpired: return sign_in_text::kWindowExpired;
        case Kind::AccountLocked: return sign_in_text::kAccountLocked;
        case Kind::RateLimited: return sign_in_text::kTooManyTries;
        case Kind::Rejected: return kEnrolmentRejected;
        case Kind::Network: return kServiceSilent;
        default: return kEnrolmentFailed;
    }
}

std::expected<std::string, PasskeyError> read_passkey_reply(const ApiResult<base::HttpReply>& reply) {
    if (!reply) return fail(PasskeyError{Kind::Network, reply.error().text()});
    if (reply->ok()) return reply->body;
    std::string code = parse_api_error(reply->body, reply->status).error;
    Kind kind = refusal_kind(kRefusals, code, reply->status);
    if (kind == Kind::Rejected && reply->status == 404) kind = Kind::ServerDisabled;
    return fail(PasskeyError{kind, std::move(code)});
}

}  // namespace quillomar::app
