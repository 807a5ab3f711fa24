/*
 * Builds HTTP requests for the account service, runs each through QtConcurrent and translates
 * transport failures into account errors. A reply with an error status such as 401 is still a
 * successful result here, so callers have to check the status. The worker owns what it uses and
 * can outlast the service object.
 */
#include "app/core/account/account_service.h"

#include <QtConcurrentRun>

#include "base/utf8.h"

namespace quillomar::app {
namespace {

constexpr std::chrono::seconds kTimeout{20}, kConnectTimeout{8};

/// Returns the URL without its path.
std::string origin_of(const std::string& url) {
    const std::size_t scheme = url.find("://");
    return scheme == std::string::npos ? url : url.substr(0, url.find('/', scheme + 3));
}

ApiResult<base::HttpReply> exchange(base::HttpClient& client, const base::HttpRequest& request,
                                    const std::stop_token& stop) {
    // Needed to tell a connection that failed quickly from one that used up its time.
    const auto started_at = std::chrono::steady_clock::now();
    auto reply = client.send(request, stop);
    if (reply && !base::is_utf8(reply->body))
        return fail(AccountApiError{.error = "invalid_response", .message = "the reply isn't UTF-8"});
    if (reply) return *std::move(reply);
    using Kind = base::HttpError::Kind;
    const Kind kind = reply.error().kind;
    // A connection refused after one second is a "network_error", while one that fails after eight
    // seconds or more is reported as "network_timeout".
    const bool never_connected =
        kind == Kind::Connect && std::chrono::steady_clock::now() - started_at >= kConnectTimeout;
    const bool late = kind == Kind::Timeout || never_connected;
    if (late) return fail(AccountApiError{.error = "network_timeout"});
    return fail(AccountApiError{.kind = AccountApiError::Kind::NotSent,
                                .error = "network_error",
                                .message = std::move(reply.error().message)});
}

}  // namespace

QFuture<ApiResult<base::HttpReply>> AccountService::send(ServiceRequest request) {
    if (request.base_url.empty()) request.base_url = origin;
    base::HttpRequest http{.method = std::move(request.method),
                           .url = origin_of(request.base_url) + request.path,
                           .headers = {{"Accept", "application/json"}},
                           .body = std::move(request.body),
                           .content_type = "application/json; charset=utf-8",
                           .timeout = kTimeout,
                           .connect_timeout = kConnectTimeout};
    if (!request.token.empty()) http.headers.push_back({"Authorization", "Bearer " + request.token});
    // Captures the shared client and a stop token instead of this, so the service may be destroyed
    // while the request runs. Its destructor then stops the request through the token.
    return QtConcurrent::run([client = client_, http = std::move(http), stop = stop_.get_token()] {
        return exchange(*client, http, stop);
    });
}

}  // namespace quillomar::app
