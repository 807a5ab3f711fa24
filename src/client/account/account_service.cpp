#include "client/account/account_service.h"

#include "base/make_leaked.h"
#include "base/strings.h"
#include "platform/deployment.h"

namespace quillomar::client {

base::HttpClient& account_http_client() {
    static auto& client = base::make_leaked<base::HttpClient>();
    return client;
}

std::string normalize_base_url(std::string_view text) {
    text = base::trim(text);
    while (text.ends_with('/')) text.remove_suffix(1);
    return std::string(text.empty() ? platform::kAccountOrigin : text);
}

AccountResult<base::HttpReply> send_request(const std::string& base_url, ServiceRequest request,
                                            const std::optional<std::string>& token) {
    base::HttpRequest http{.method = std::move(request.method),
                           .url = base_url + request.path,
                           .headers = std::move(request.headers),
                           .body = std::move(request.body)};
    if (token) http.headers.push_back({"Authorization", "Bearer " + *token});
    auto reply = account_http_client().send(http);
    if (!reply) return account_error(AccountError::Kind::NetworkError, reply.error().message);
    return *std::move(reply);
}

}  // namespace quillomar::client
