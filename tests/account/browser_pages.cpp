#include <fmt/format.h>

#include <regex>

#include "base/base64.h"
#include "base/http.h"
#include "service_routes.h"

/// The web pages on which users sign in, and the code that the browser passes to the program that has opened
/// them. Instead of a passkey, the pages ask for the password.
namespace quillomar::testing::account {
namespace {

constexpr auto kCodeLife = 60s;

constexpr const char* kPage = R"(<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Quillomar</title><style>
body {{ font: 16px sans-serif; background: #f4f5f7; display: grid; place-items: center; height: 90vh }}
form {{ background: white; padding: 32px; border-radius: 12px; display: grid; gap: 12px; width: 300px }}
input, button {{ font: inherit; padding: 8px }}
</style></head><body><form method="post"><b>{}</b>
<input name="email" type="email" placeholder="Email" autofocus>
<input name="password" type="password" placeholder="Password">
<input name="code" inputmode="numeric" placeholder="6-digit verification code">
<button>Continue</button></form></body></html>
)";
constexpr const char* kHtml = "Content-Type: text/html; charset=utf-8\r\n";

struct Exchange {
    std::string code;
    std::string code_verifier;
    JSON_RECORD(Exchange, code, code_verifier)
};

Answer page(const std::string& title, int status = 200) {
    return {.status = status, .body = fmt::format(kPage, title), .headers = kHtml};
}

/// Checks the parameters of the program that has opened the page. Returns an error page if they are invalid.
Outcome<Answer> check_program(const Call& call) {
    static const std::regex program(R"(http://127\.0\.0\.1:[0-9]{1,5}/cb)"), secret("[A-Za-z0-9_-]{43}");
    if (std::regex_match(call.query("relay"), program) && std::regex_match(call.query("state"), secret) &&
        std::regex_match(call.query("cc"), secret))
        return {};
    return fail(page("This link isn't from Quillomar", 400));
}

User* user_at(State& state, const Call& call) {
    Texts form = read_form(call.request.body);
    User* const user = state.user_named(form["email"]);
    const bool is_known = user && user->status == "ACTIVE" && user->password == form["password"] &&
                          user->accepts_totp_code(form["code"]);
    return is_known ? user : nullptr;
}

}  // namespace

Result show_sign_in_page(State&, const Call& call) {
    if (call.request.target.starts_with("/desktop-login")) TRY_DO(check_program(call));
    return page("Sign in to Quillomar");
}

Result sign_in_for_program(State& state, const Call& call) {
    TRY_DO(check_program(call));
    const User* const user = user_at(state, call);
    if (!user) return page("That isn't right. Try again", 403);
    const std::string code = random_text();
    state.browser_codes[code] = {user->id, call.query("cc"), utc_now() + kCodeLife};
    return Answer{.status = 302,
                  .body = "",
                  .headers = "Location: " + call.query("relay") + "?state=" + call.query("state") +
                             "&code=" + code + "\r\n"};
}

Result exchange_browser_code(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const Exchange exchange, call.read<Exchange>());
    const auto found = state.browser_codes.extract(exchange.code);  // valid only once
    const auto digest = crypto::default_suite().transcript_hash(bytes_of(exchange.code_verifier));
    if (found.empty() || utc_now() >= found.mapped().expires ||
        found.mapped().verifier_digest != base::to_base64(digest, base::Base64::UrlUnpadded))
        return refusal(400, "invalid_grant");
    return sign_in(state, state.user(found.mapped().user));
}

/// Signs in to the portal itself, and creates the passkey that an account may require.
Result enrol_in_browser(State& state, const Call& call) {
    User* const user = user_at(state, call);
    if (!user) return page("That isn't right. Try again", 403);
    user->has_passkey = true;
    return page("Your passkey is ready. Go back to Quillomar");
}

}  // namespace quillomar::testing::account
