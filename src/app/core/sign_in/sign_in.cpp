#include "app/core/sign_in/sign_in.h"

#include "app/core/account/account_errors.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/common/common_texts.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/logged_name.h"
#include "app/core/common/navigator.h"
#include "app/core/common/open_external_url.h"
#include "app/core/sign_in/account_error_text.h"
#include "app/core/sign_in/login_log.h"
#include "client/bridge/calls.h"
#include "platform/deployment.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

constexpr int kCodeDigits = 6;

constexpr Text kNoCredentials{u"Please enter your email and password", u"请输入邮箱和密码",
                              u"請輸入電子郵件和密碼"};
constexpr Text kNoCode{u"Please enter the 6-digit verification code", u"请输入 6 位动态验证码",
                       u"請輸入 6 位數驗證碼"};
constexpr Text kNoChallenge{u"The account service did not ask for a verification code. Please try again.",
                            u"登录未返回 TOTP 挑战", u"帳號服務未要求輸入驗證碼，請重試。"};
constexpr Text kNoSecret{u"The account service sent no key for the authenticator. Please try again.",
                         u"TOTP 绑定未返回密钥", u"帳號服務未傳回驗證器金鑰，請重試。"};
constexpr Text kPasswordless{u"This account uses passwordless sign-in. Please use your passkey.",
                             u"此账号已启用无密码登录，请使用通行密钥",
                             u"此帳號已啟用無密碼登入，請使用通行密鑰"};
constexpr Text kCrossedLogout{
    u"A sign-out finished while you were signing in, so that sign-in was cancelled. Please sign in again.",
    u"登录过程中有一次退出登录刚刚完成，本次登录已取消，请重新登录。",
    u"登入過程中有一次登出剛剛完成，本次登入已取消，請重新登入。"};
constexpr Text kNotRemembered{u"Signed in, but not remembered", u"已登录,但未能保存登录状态",
                              u"已登入，但未能儲存登入狀態"};
constexpr Text kNotRememberedText{
    u"You are signed in, but this login could not be saved on this device, so you will have to sign in again next time Quillomar starts. Details: %1",
    u"你已登录，但此登录状态无法保存在本机，下次启动 Quillomar 时需要重新登录。详情：%1",
    u"你已登入，但此登入狀態無法儲存在本機，下次啟動 Quillomar 時需要重新登入。詳情：%1"};
constexpr Text kPortalIsOpen{
    u"Your browser is open at the Quillomar portal. Sign in there with your password and verification code, create the passkey and save the recovery codes — then come back here and sign in with your new passkey.",
    u"浏览器已打开 Quillomar 门户。请在那里用密码和动态验证码登录，创建通行密钥并保存恢复码，然后回到这里用新的通行密钥登录。",
    u"瀏覽器已開啟 Quillomar 入口網站。請在那裡用密碼和驗證碼登入，建立通行密鑰並保存復原碼，然後回到這裡用新的通行密鑰登入。"};
constexpr Text kPortalIsShut{
    u"Could not open your browser. Go to %1 manually, finish enrolling there, then sign in here with your new passkey.",
    u"无法打开浏览器。请手动访问 %1 完成注册，然后回到这里用新的通行密钥登录。",
    u"無法開啟瀏覽器。請手動前往 %1 完成註冊，然後回到這裡用新的通行密鑰登入。"};

}  // namespace

SignIn::SignIn(Library& library, AccountSessionManager& account, Navigator& navigator)
    : library_(library),
      account_(account),
      navigator_(navigator),
      message_(account.take_pending_sign_in_notice()) {}

QFuture<void> SignIn::sign_in_with_totp(QString email, QString password) {
    email = email.trimmed();
    if (busy_) co_return;
    if (email.isEmpty() || password.isEmpty()) {
        show_error(kNoCredentials);
        co_return;
    }
    log_login("submit baseUrl={} email={} flow=start_totp", account_.service.origin,
              mask_email(email.toStdString()));
    co_await begin_attempt();
    log_login("calling accountStartTotpLogin FFI");
    const auto answer = co_await library_.ask<call::account_start_totp_login>(
        account_.service.origin, email.toStdString(), password.toStdString(), true);
    if (answer.error) {
        show_account_error(*answer.error);
    } else if (answer.challenge) {
        log_login("accountStartTotpLogin state={} tokenType={}", logged_name(answer.challenge->state),
                  answer.challenge->token_type);
        co_await apply_totp_challenge(*answer.challenge);
    } else {
        log_login("accountStartTotpLogin returned no challenge");
        show_error(kNoChallenge);
    }
    end_attempt();
}

void SignIn::show_account_error(const bridge::AccountErrorInfo& error) {
    log_login("accountStartTotpLogin error kind={} code={} message={}", logged_name(error.kind), error.code,
              error.message);
    if (is_client_version_unsupported(error)) return show_client_version_unsupported();
    const bool server_error = error.kind == bridge::AccountErrorKind::ServerError;
    constexpr std::string_view kDisabled = "password_login_disabled";
    if (server_error && (error.code == kDisabled || error.message.find(kDisabled) != std::string::npos)) {
        password_sign_in_disabled_ = true;
        return show_error(kPasswordless);
    }
    show_error(account_error_text(error));
}

void SignIn::show_client_version_unsupported() {
    show_error(kVersionNoLongerSupported);
    account_.required_update.prompt_required_update({.base_url = account_.service.origin});
}

QFuture<void> SignIn::apply_totp_challenge(bridge::TotpLoginChallenge challenge) {
    if (challenge.state == bridge::TotpLoginState::Unbound) {
        const auto answer =
            co_await library_.ask<call::account_totp_enroll>(account_.service.origin, challenge.access_token);
        if (answer.error || !answer.setup) {
            show_error(answer.error ? account_error_text(*answer.error) : LocalizedText(kNoSecret));
            co_return;
        }
        totp_setup_ = answer.setup;
    }
    const bool bound = challenge.state == bridge::TotpLoginState::Pending2Fa;
    challenge_ = std::move(challenge);
    enter(bound ? LoginStep::Pending2Fa : LoginStep::Unbound);
}

QFuture<void> SignIn::finish_totp_sign_in(QString code) {
    if (busy_) co_return;
    if (!challenge_ || code.size() != kCodeDigits) {
        show_error(challenge_ ? kNoCode : sign_in_text::kAttemptExpired);
        co_return;
    }
    busy_ = true;
    show_error({});
    const ServiceRequest request{
        .method = "POST",
        .path = step_ == LoginStep::Unbound ? "/api/auth/totp/activate" : "/api/auth/totp/verify",
        .body = with_client({{"code", code.toStdString()}}),
        .token = challenge_->access_token};
    const auto reply = co_await account_.service.send(request);
    const auto result = read_totp_finish(reply);
    if (!result) {
        show_finish_error(result.error());
    } else if (const auto* const setup = std::get_if<PasskeySetupRequired>(&*result)) {
        log_login("TOTP finish -> passkey-setup-required");
        passkey_setup_token_ = setup->setup_token;
        drop_challenge();
        enter(LoginStep::PasskeySetupRequired);
    } else {
        const auto session = co_await with_profile(std::get<bridge::AccountSession>(*result));
        log_login("TOTP finish success user={}", mask_email(session.user ? session.user->email : ""));
        totp_setup_.reset();
        co_await apply_signed_in_session(session);
    }
    end_attempt();
}

void SignIn::show_finish_error(const TotpFinishError& error) {
    log_login("TOTP finish failed: {}", error.detail);
    if (error.kind == TotpFinishError::Kind::ClientVersionUnsupported)
        return show_client_version_unsupported();
    if (error.kind == TotpFinishError::Kind::NeedsRebind) {
        drop_challenge();
        enter(LoginStep::Password);
    }
    show_error(totp_finish_error_text(error));
}

QFuture<bridge::AccountSession> SignIn::with_profile(bridge::AccountSession session) {
    session.base_url = account_.service.origin;
    const auto profile = co_await account_.fetch_user_profile(session);
    if (profile) session.user = *profile;
    if (!profile) log_warn("login", "user hydrate failed (non-fatal)", profile.error().text());
    co_return session;
}

QFuture<void> SignIn::apply_signed_in_session(bridge::AccountSession session) {
    const auto result = co_await account_.set_account_session(std::move(session), attempt_);
    if (result.state == SetSessionResult::State::CrossedLogout || !account_.session()) {
        drop_challenge();
        enter(LoginStep::Password);
        show_error(kCrossedLogout);
        co_return;
    }
    if (result.state == SetSessionResult::State::NotSaved) {
        const Question question{.title = kNotRemembered,
                                .text = LocalizedText(kNotRememberedText, {result.why.to_string()}),
                                .yes = kClose,
                                .selectable = true};
        co_await navigator_.ask(question);
        if (!account_.session()) co_return;  // signed out in the meantime
    }
    navigator_.show(Page::Home);
}

QFuture<void> SignIn::open_portal_to_enrol() {
    if (busy_) co_return;
    const QString address = QString::fromUtf8(platform::kPortalOrigin) + "/login";
    busy_ = true;
    show_error({});
    const bool opened = co_await open_external_url(address);
    busy_ = false;
    opened ? show_instruction(kPortalIsOpen) : show_error({kPortalIsShut, {address}});
}

QFuture<void> SignIn::begin_attempt() {
    busy_ = true;
    show_error({});
    account_.required_update.offer_again();
    attempt_ = co_await account_.begin_sign_in();
}

void SignIn::end_attempt() {
    busy_ = false;
    Q_EMIT changed();
}

void SignIn::show_error(LocalizedText error) {
    message_ = std::move(error);
    message_is_guidance_ = false;
    Q_EMIT changed();
}

void SignIn::show_instruction(LocalizedText guidance) {
    message_ = std::move(guidance);
    message_is_guidance_ = true;
    Q_EMIT changed();
}

void SignIn::enter(LoginStep step) {
    step_ = step;
    Q_EMIT changed();
}

void SignIn::drop_challenge() {
    challenge_.reset();
    totp_setup_.reset();
    Q_EMIT clear_code_requested();
}

std::string SignIn::with_client(std::map<std::string, std::string> body) const {
    const std::string version = library_.ask<call::client_product_version>().value_or("");
    body["clientVersion"] = version.empty() ? "unknown" : version;
    body["os"] = platform::kPlatformKey;
    return base::write_json(body);
}

std::string mask_email(std::string_view email) {
    const std::size_t at = email.find('@');
    if (at == std::string_view::npos || at < 2) return "<redacted>";
    return fmt::format("{}***{}", email.substr(0, 2), email.substr(at));
}

}  // namespace quillomar::app
