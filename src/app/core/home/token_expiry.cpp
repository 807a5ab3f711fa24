#include "app/core/home/token_expiry.h"

#include <cmath>

#include "base/base64.h"

namespace quillomar::app {
namespace {

constexpr std::chrono::seconds kNear{30};

struct TokenPayload {
    double exp = 0;  // in seconds since the Unix epoch
    JSON_RECORD(TokenPayload, exp)
};

}  // namespace

bool is_token_near_expiry(std::string_view access_token, base::UtcTime now) {
    const std::size_t dot = access_token.find('.');
    if (dot == std::string_view::npos) return false;
    std::string_view part = access_token.substr(dot + 1);
    part = part.substr(0, part.find('.'));
    part = part.substr(0, part.find('='));
    const auto json = base::from_base64(part, base::Base64::UrlUnpadded);
    if (!json) return false;
    const auto payload = base::read_json<TokenPayload>(text_of(*json));
    const std::chrono::duration<double> soon = now.time_since_epoch() + kNear;
    return payload && std::trunc(payload->exp) <= soon.count();
}

QFuture<ApiResult<bridge::AccountSession>> session_with_fresh_token(AccountSessionManager& account) {
    const auto& session = account.session();
    if (!session || is_token_near_expiry(session->access_token.value_or(""), base::utc_now()))
        return account.refresh_account_session();
    return QtFuture::makeReadyFuture(ApiResult<bridge::AccountSession>(*session));
}

}  // namespace quillomar::app
