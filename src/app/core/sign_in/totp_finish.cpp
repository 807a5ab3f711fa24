#include "app/core/sign_in/totp_finish.h"

#include "app/core/account/required_update.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/json_members.h"
#include "app/core/sign_in/account_error_text.h"
#include "app/core/sign_in/refusal_kind.h"
#include "base/result.h"

namespace quillomar::app {
namespace {

using Kind = TotpFinishError::Kind;

constexpr std::pair<std::string_view, Kind> kKinds[] = {
    {"invalid_mfa", Kind::InvalidCode},
    {"invalid_code", Kind::InvalidCode},
    {"missing_secret_or_code", Kind::InvalidCode},
    {"totp_invalid", Kind::InvalidCode},
    {"totp_required", Kind::InvalidCode},
    {"totp_needs_rebind", Kind::NeedsRebind},
    {"totp_locked", Kind::TotpLocked},
    {"account_locked_or_disabled", Kind::AccountLocked},
    {"session_invalidated", Kind::SessionInvalidated},
    {"client_version_unsupported", Kind::ClientVersionUnsupported},
    {"recovery_resume_locked", Kind::RecoveryEnded},
    {"recovery_expired", Kind::RecoveryEnded},
    {"recovery_ended", Kind::RecoveryEnded},
    {"recovery_fallback_locked", Kind::RecoveryFallbackLocked},
};

constexpr Text kTotpLocked{
    u"Too many incorrect codes. The account is temporarily locked; please try again later.",
    u"验证码错误次数过多，账号已被暂时锁定，请稍后再试。",
    u"驗證碼錯誤次數過多，帳號已暫時鎖定，請稍後再試。"};

}  // namespace

LocalizedText totp_finish_error_text(const TotpFinishError& error) {
    switch (error.kind) {
        case Kind::InvalidCode: return sign_in_text::kInvalidMfa;
        case Kind::NeedsRebind: return sign_in_text::kNeedsRebind;
        case Kind::TotpLocked: return kTotpLocked;
        case Kind::TokenExpired:
        case Kind::SessionInvalidated: return kSessionExpired;
        case Kind::AccountLocked: return sign_in_text::kAccountLocked;
        case Kind::RateLimited: return sign_in_text::kTooManyTries;
        case Kind::RecoveryEnded: return sign_in_text::kRecoveryEnded;
        case Kind::RecoveryFallbackLocked: return sign_in_text::kRecoveryFallbackLocked;
        case Kind::Rejected:
        case Kind::InvalidServerResponse: return kServiceFailed;
        case Kind::ClientVersionUnsupported: return kVersionNoLongerSupported;
        case Kind::Network: return kServiceSilent;
    }
    return {};
}

std::expected<TotpFinishResult, TotpFinishError> read_totp_finish(const ApiResult<base::HttpReply>& reply) {
    const auto refuse = [](Kind kind, std::string detail) {
        return fail(TotpFinishError{kind, std::move(detail)});
    };
    if (!reply) return refuse(Kind::Network, reply.error().text());
    const auto json = base::parse_json(reply->body);
    const auto* const object = json ? std::get_if<base::JsonValue::Object>(&json->content) : nullptr;
    if (!reply->ok()) {
        std::string code = parse_api_error(reply->body, reply->status).error;
        const Kind kind = refusal_kind(kKinds, code, reply->status);
        return refuse(kind, std::move(code));
    }
    if (!json) return refuse(Kind::InvalidServerResponse, "finish_not_json");
    if (!object) return refuse(Kind::InvalidServerResponse, "finish_not_object");

    const std::string access_token = text_member(*object, "access_token");
    if (access_token.empty()) return refuse(Kind::InvalidServerResponse, "finish_no_access_token");
    const bool setup_state = text_member(*object, "state") == "passkey-setup-required";
    const bool setup_token = text_member(*object, "token_type") == "passkey_setup";
    if (setup_state != setup_token) return refuse(Kind::InvalidServerResponse, "finish_setup_state_mismatch");
    if (setup_state) return PasskeySetupRequired{access_token};

    const std::string refresh_token = text_member(*object, "refresh_token");
    if (refresh_token.empty()) return refuse(Kind::InvalidServerResponse, "finish_no_refresh_token");
    return client::bridge::AccountSession{
        .base_url = {}, .access_token = access_token, .refresh_token = refresh_token};
}

}  // namespace quillomar::app
