#include "app/core/sign_in/platform_passkeys.h"

#include "app/core/account/account_session_manager.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "app/core/common/logged_name.h"
#include "app/core/sign_in/login_log.h"
#include "app/core/sign_in/passkey_ceremony.h"

namespace quillomar::app {
namespace {

using Kind = PasskeyError::Kind;

constexpr Text kCompletePrompt{u"Complete the passkey prompt shown by your device…",
                               u"请在系统弹出的通行密钥窗口中完成验证…",
                               u"請在系統彈出的通行密鑰視窗中完成驗證…"};
constexpr Text kFinishCreating{u"Finish creating the passkey in the prompt shown by your device…",
                               u"请在系统弹出的窗口中完成通行密钥创建…",
                               u"請在系統彈出的視窗中完成通行密鑰建立…"};
Kind kind_of(std::string_view code) {
    constexpr std::pair<std::string_view, Kind> kKinds[] = {
        {"no_credential", Kind::NoCredential},
        {"cancelled", Kind::Cancelled},
        {"interrupted", Kind::Interrupted},
        {"unavailable", Kind::Unavailable},
        {"missing_plugin", Kind::Unavailable},
        {"origin_mismatch", Kind::OriginMismatch},
        {"already_registered", Kind::AlreadyRegistered},
    };
    const auto* const known = std::ranges::find(kKinds, code, &std::pair<std::string_view, Kind>::first);
    return known == std::end(kKinds) ? Kind::Platform : known->second;
}

}  // namespace

PlatformPasskeys::PlatformPasskeys(SignIn& sign_in, RecoveryCodes& recovery_codes,
                                   AccountSessionManager& account, std::unique_ptr<PasskeyChannel> channel)
    : sign_in_(sign_in), recovery_codes_(recovery_codes), account_(account), channel_(std::move(channel)) {}

QFuture<void> PlatformPasskeys::sign_in_with_native_passkey() {
    if (sign_in_.busy()) co_return;
    co_await sign_in_.begin_attempt();
    const auto challenge = co_await prove_passkey();
    if (challenge) {
        log_login("native passkey verified state={} tokenType={}", logged_name(challenge->state),
                  challenge->token_type);
        sign_in_.show_error({});
        co_await sign_in_.apply_totp_challenge(*challenge);
    } else {
        log_login("native passkey failed: {}", challenge.error().detail);
        challenge.error().kind == Kind::ClientVersionUnsupported
            ? sign_in_.show_client_version_unsupported()
            : sign_in_.show_error(passkey_sign_in_error_text(challenge.error()));
    }
    sign_in_.end_attempt();
}

QFuture<PlatformPasskeys::Result<bridge::TotpLoginChallenge>> PlatformPasskeys::prove_passkey() {
    const auto options = co_await ask_service("login/options", "{}", "");
    if (!options) co_return fail(options.error());
    const auto challenge = check_request_options(*options);
    if (!challenge) co_return fail(challenge.error());

    sign_in_.show_instruction(kCompletePrompt);
    const auto assertion = co_await ask_platform(channel_->get_credential(*options), "assertion_timeout");
    if (!assertion) co_return fail(assertion.error());
    const auto checked = check_assertion(*assertion, *challenge);
    if (!checked) co_return fail(checked.error());

    // The service receives exactly what the platform has returned, byte for byte.
    const std::string client = sign_in_.with_client({});
    const auto reply =
        co_await ask_service("login/verify", "{\"response\":" + *assertion + "," + client.substr(1), "");
    if (!reply) co_return fail(reply.error());
    co_return read_verified_sign_in(*reply);
}

QFuture<void> PlatformPasskeys::enrol_passkey() {
    if (sign_in_.busy()) co_return;
    if (!sign_in_.passkey_setup_token()) {
        sign_in_.show_error(enrolment_error_text({.kind = Kind::TokenExpired}));
        co_return;
    }
    co_await sign_in_.begin_attempt();
    const auto passkey = co_await make_passkey(*sign_in_.passkey_setup_token());
    if (passkey) {
        recovery_codes_.store_and_show_codes(passkey->ack_token, passkey->recovery_codes);
    } else {
        log_login("passkey enrolment failed: {}", passkey.error().detail);
        if (passkey.error().recovery_codes.empty()) {
            sign_in_.show_error(enrolment_error_text(passkey.error()));
        } else {
            recovery_codes_.store_and_show_codes({}, passkey.error().recovery_codes);
        }
    }
    sign_in_.end_attempt();
}

QFuture<PlatformPasskeys::Result<EnrolledPasskey>> PlatformPasskeys::make_passkey(std::string setup_token) {
    const auto options = co_await ask_service("register/options", "{}", setup_token);
    if (!options) co_return fail(options.error());
    const auto user = user_of_setup_token(setup_token);
    if (!user) co_return fail(user.error());
    const auto request = rebuild_creation_options(*options, *user);
    if (!request) co_return fail(request.error());

    sign_in_.show_instruction(kFinishCreating);
    const auto attestation =
        co_await ask_platform(channel_->create_credential(request->options), "registration_timeout");
    if (!attestation) co_return fail(attestation.error());
    const auto checked = check_attestation(*attestation, request->challenge);
    if (!checked) co_return fail(checked.error());

    const auto reply =
        co_await ask_service("register/verify", "{\"response\":" + *attestation + "}", setup_token);
    if (!reply) co_return fail(reply.error());
    co_return read_enrolled_passkey(*reply);
}

QFuture<PlatformPasskeys::Result<std::string>> PlatformPasskeys::ask_service(std::string step,
                                                                             std::string body,
                                                                             std::string token) {
    const ServiceRequest request{.method = "POST",
                                 .path = "/api/auth/passkey/" + step,
                                 .body = std::move(body),
                                 .token = std::move(token)};
    const auto reply = co_await account_.service.send(request);
    co_return read_passkey_reply(reply);
}

QFuture<PlatformPasskeys::Result<std::string>> PlatformPasskeys::ask_platform(
    QFuture<PasskeyChannel::Answer> pending, std::string timeout_detail) {
    const auto answer = co_await with_timeout(prompt_limit, pending);
    if (!answer) {
        channel_->cancel();
        co_return fail(PasskeyError{Kind::Timeout, timeout_detail});
    }
    if (!*answer) co_return fail(PasskeyError{kind_of((*answer).error().code), (*answer).error().code});
    if ((*answer)->empty()) co_return fail(PasskeyError{Kind::Platform, "empty_response"});
    co_return **answer;
}

}  // namespace quillomar::app
