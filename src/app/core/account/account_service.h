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
    std::string path;           ///< begins with "/"; ids in it have gone through base::url_escaped()
    std::string body = {};      ///< JSON, as base::write_json() makes it
    std::string token = {};     ///< who asks; empty for nobody
    std::string base_url = {};  ///< of a session; empty for AccountService::origin
};

/// Sends the app's own requests to the account service, each on a thread of its own. Most parts want
/// AccountSessionManager::authorized_request(), which asks for whoever is signed in.
class AccountService {
 public:
    /// Ends the requests that are under way.
    ~AccountService() { stop_.request_stop(); }

    /// Where people sign in: the service of this deployment, or a test's.
    std::string origin{platform::kAccountOrigin};

    /// Gives every reply, errors too.
    QFuture<ApiResult<base::HttpReply>> send(ServiceRequest request);

 private:
    std::shared_ptr<base::HttpClient> client_ = std::make_shared<base::HttpClient>();
    std::stop_source stop_;
};

}  // namespace quillomar::app
