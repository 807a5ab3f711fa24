#include "app/core/sign_in/browser_sign_in.h"

#include "app/core/account/account_session_manager.h"
#include "app/core/account/service_error_text.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "app/core/common/json_members.h"
#include "app/core/common/open_external_url.h"
#include "app/core/sign_in/browser_callback.h"
#include "app/core/sign_in/login_log.h"
#include "base/base64.h"
#include "client/bridge/calls.h"
#include "crypto/suite.h"
#include "platform/deployment.h"
#include "platform/platform_name.h"

namespace quillomar::app {
namespace {

constexpr Text kOpeningBrowser{u"Opening your browser to finish passkey sign-in…",
                               u"正在打开浏览器完成通行密钥登录…", u"正在開啟瀏覽器完成通行密鑰登入…"};
constexpr Text kCompleteInBrowser{
    u"Complete passkey and the verification code in your browser, then return here.",
    u"请在浏览器中完成通行密钥与验证码，然后返回此处。", u"請在瀏覽器中完成通行密鑰與驗證碼，然後返回此處。"};
constexpr Text kTimedOut{u"Browser sign-in was cancelled or timed out. Please try again.",
                         u"浏览器登录已取消或超时，请重试。", u"瀏覽器登入已取消或逾時，請重試。"};
constexpr Text kNoBrowser{u"Could not open your browser.", u"无法打开浏览器。", u"無法開啟瀏覽器。"};
constexpr Text kFailed{u"Browser sign-in failed. Please try again.", u"浏览器登录失败，请重试。",
                       u"瀏覽器登入失敗，請再試一次。"};

auto refuse(std::string detail, LocalizedText text = kFailed) {
    return fail(BrowserSignInError{std::move(detail), std::move(text)});
}

std::string random_token() {
    std::array<std::uint8_t, 32> random;
    crypto::fill_random(random);
    return base::to_base64(random, base::Base64::UrlUnpadded);
}

/// Returns the hash of the verifier. The portal receives only the hash, and the account service the verifier
/// itself, so that only the program that has started the sign-in can complete it.
std::string challenge_of(const std::string& verifier) {
    return base::to_base64(crypto::default_suite().transcript_hash(bytes_of(verifier)),
                           base::Base64::UrlUnpadded);
}

std::expected<bridge::AccountSession, BrowserSignInError> read_exchange(
    const ApiResult<base::HttpReply>& reply) {
    if (!reply) return refuse(reply.error().text(), service_error_text(reply.error()));
    if (!reply->ok()) return refuse(parse_api_error(reply->body, reply->status).error);
    const auto json = base::parse_json(reply->body);
    const auto* const answer = json ? as<base::JsonValue::Object>(*json) : nullptr;
    if (!answer) return refuse("the answer isn't a JSON object");
    const auto token = [&](const char* name, const char* other_name) {
        return text_member(*answer, is_null(member(*answer, name)) ? other_name : name);
    };
    const std::string access_token = token("access_token", "accessToken");
    const std::string refresh_token = token("refresh_token", "refreshToken");
    if (access_token.empty()) return refuse("no_access_token");
    bridge::AccountSession session{.base_url = {}, .access_token = access_token};
    if (!refresh_token.empty()) session.refresh_token = refresh_token;
    return session;
}

}  // namespace

QFuture<void> BrowserSignIn::sign_in_with_browser_passkey() {
    if (sign_in_.busy()) co_return;
    co_await sign_in_.begin_attempt();
    const auto session = co_await start_browser_sign_in();
    if (session) {
        sign_in_.drop_passkey_setup_token();
        co_await sign_in_.apply_signed_in_session(*session);
    } else {
        log_login("passkey browser flow failed: {}", session.error().detail);
        sign_in_.show_error(session.error().text);
    }
    sign_in_.end_attempt();
}

QFuture<BrowserSignIn::Session> BrowserSignIn::start_browser_sign_in() {
    const std::string state = random_token(), verifier = random_token();
    const auto callback = BrowserCallback::listen(state);
    if (!callback) co_return refuse(callback.error().message());

    sign_in_.show_instruction(kOpeningBrowser);
    const std::string url =
        fmt::format("{}/desktop-login?relay={}&state={}&cc={}", platform::kPortalOrigin,
                    base::url_escaped((*callback)->address()), state, challenge_of(verifier));
    const bool opened = co_await open_external_url(QString::fromStdString(url));
    if (!opened) co_return refuse("browserLaunch", kNoBrowser);

    sign_in_.show_instruction(kCompleteInBrowser);
    const auto code = co_await with_timeout(callback_timeout, (*callback)->code());
    if (!code) co_return refuse("timeout", kTimedOut);
    const auto session = co_await exchange_desktop_code(*code, verifier);
    if (!session) co_return session;
    co_return co_await sign_in_.with_profile(*session);
}

QFuture<BrowserSignIn::Session> BrowserSignIn::exchange_desktop_code(std::string code, std::string verifier) {
    const auto version = library_.ask<call::client_product_version>();
    if (!version) co_return refuse(version.error().toStdString());
    const std::map<std::string, std::string> body = {{"code", code},
                                                     {"code_verifier", verifier},
                                                     {"clientVersion", *version},
                                                     {"os", std::string(platform::kPlatformKey)}};
    const ServiceRequest request{
        .method = "POST", .path = "/api/auth/desktop/exchange", .body = base::write_json(body)};
    const auto reply = co_await account_.service.send(request);
    co_return read_exchange(reply);
}

}  // namespace quillomar::app
