#pragma once

#include <QFuture>
#include <memory>
#include <stop_token>

#include "app/core/account/api_error.h"
#include "base/http.h"
#include "platform/deployment.h"

namespace quillomar::app {

struct ServiceRequest {
    std::string method = "GET";
    std::string path;           ///< starts with "/"; contains ids only after base::url_escaped()
    std::string body = {};      ///< JSON as returned by base::write_json()
    std::string token = {};     ///< access token; empty for requests without a signed-in user
    std::string base_url = {};  ///< the session's service; if empty, AccountService::origin
};

/// Sends requests of the app to the account service, each on its own thread. Most callers need
/// AccountSessionManager::authorized_request() instead, which adds the signed-in user's token.
class AccountService {
 public:
    /// Cancels the requests in progress.
    ~AccountService() { stop_.request_stop(); }

    /// URL of the account service that users sign in to. Tests replace it.
    std::string origin{platform::kAccountOrigin};

    /// Returns every reply, including error replies.
    QFuture<ApiResult<base::HttpReply>> send(ServiceRequest request);

 private:
    std::shared_ptr<base::HttpClient> client_ = std::make_shared<base::HttpClient>();
    std::stop_source stop_;
};

}  // namespace quillomar::app
