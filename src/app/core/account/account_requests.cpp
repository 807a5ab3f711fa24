// Requests that AccountSessionManager sends to the account service for the signed-in user.

#include "app/core/account/account_errors.h"
#include "app/core/account/account_session_manager.h"
#include "app/core/account/user_profile.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "base/strings.h"

namespace quillomar::app {
namespace {

// An id made up of spaces counts as missing.
bool has_identity(const bridge::UserProfile& user) { return !base::trim(user.id).empty(); }

}  // namespace

// Passes an empty session, so without an installed one the call fails with "token_expired" and
// nothing is sent.
QFuture<ApiResult<std::string>> AccountSessionManager::authorized_request(std::string method,
                                                                          std::string path,
                                                                          std::string body) {
    return request_as({}, std::move(method), std::move(path), std::move(body));
}

/// Sends a request with the installed session, or with `session` if none is installed.
QFuture<ApiResult<std::string>> AccountSessionManager::request_as(bridge::AccountSession session,
                                                                  std::string method, std::string path,
                                                                  std::string body) {
    // Remembered before the first wait. After it, the user may have signed out or changed, and the
    // renewal and the key wipe must then leave the newer state alone.
    const std::int64_t generation = generation_;
    if (session_) session = *session_;
    if (session.access_token.value_or("").empty()) co_return fail(AccountApiError{.error = "token_expired"});
    ServiceRequest request{.method = std::move(method),
                           .path = std::move(path),
                           .body = std::move(body),
                           .token = *session.access_token,
                           .base_url = session.base_url};
    auto reply = co_await service.send(request);
    // A 401 alone doesn't cause a renewal; its code must also mean an expired token.
    // "session_invalidated" goes straight to the error handling below.
    const bool expired = reply && reply->status == 401 &&
                         is_token_expiry_code(parse_api_error(reply->body, reply->status).error);
    if (expired) {
        const auto renewed = co_await refresh(generation);
        if (!renewed) co_return fail(renewed.error());
        // The request is repeated once. If the new token is refused too, that reply is final,
        // which rules out an endless cycle of renewals.
        request.token = renewed->access_token.value_or("");
        reply = co_await service.send(request);
    }
    if (!reply) co_return fail(reply.error());
    if (reply->ok()) co_return reply->body;
    const AccountApiError error = parse_api_error(reply->body, reply->status);
    wipe_keys_on_api_error(error, generation, expired);
    co_return fail(error);
}

// Forgets the unlocked keys if the code ends the session, or if a freshly renewed token was
// refused as expired.
void AccountSessionManager::wipe_keys_on_api_error(const AccountApiError& error, std::int64_t generation,
                                                   bool renewed) {
    const bool still_expired = renewed && error.status == 401 && is_token_expiry_code(error.error);
    // A late reply to a request from an earlier session must not wipe the keys of the current one.
    // Renewing tokens keeps the generation, so the check still passes after a retry.
    if (generation != generation_ || (!still_expired && !is_session_ending_code(error.error))) return;
    // The reason reads like "http_401 session_invalidated", with 0 for an error without a status.
    controller_keys.forget_unlocked("http_" + std::to_string(error.status.value_or(0)) + " " + error.error);
}

// The given session matters just when none is installed, since request_as() prefers the installed
// one.
QFuture<ApiResult<bridge::UserProfile>> AccountSessionManager::fetch_user_profile(
    bridge::AccountSession session) {
    const auto body = co_await request_as(std::move(session), "GET", "/api/me", "");
    if (!body) co_return fail(body.error());
    co_return parse_user_profile(*body);
}

QFuture<ApiResult<bridge::UserProfile>> AccountSessionManager::require_profile() {
    using Answer = ApiResult<bridge::UserProfile>;
    // A profile with a usable id is returned without a request.
    if (profile() && has_identity(*profile())) return QtFuture::makeReadyFuture(Answer(*profile()));
    return renew_profile();
}

QFuture<ApiResult<bridge::UserProfile>> AccountSessionManager::renew_profile() {
    return renewing_profile_.run(generation_, [this] { return fetch_own_profile(); });
}

QFuture<ApiResult<bridge::UserProfile>> AccountSessionManager::fetch_own_profile() {
    const std::int64_t generation = generation_;
    const AccountApiError signed_out{.error = "token_expired"};
    if (!session_) co_return fail(signed_out);
    auto fetched = co_await fetch_user_profile(*session_);
    // A session that changed during the request makes the profile stale. Passing this check also
    // means that session_ can be dereferenced below.
    if (generation != generation_) co_return fail(signed_out);
    // Turned into an error here so that a reply without an id can't replace the stored profile.
    if (fetched && !has_identity(*fetched)) fetched = fail(AccountApiError{.error = "no_usable_identity"});
    if (!fetched) {
        log_warn("account", "updating the profile failed", fetched.error().text());
        co_return fetched;
    }
    // Copied after the wait, because the request may have renewed the tokens. A copy from before
    // it would bring the expired ones back.
    bridge::AccountSession session = *session_;
    session.user = *fetched;
    set_session(std::move(session));
    Q_EMIT changed();
    // Not awaited, so the caller gets the profile without waiting for the disk. persist_session()
    // records a failure itself.
    persist_session(*session_);
    co_return fetched;
}

}  // namespace quillomar::app
