#pragma once

#include <expected>
#include <memory>

#include "base/http.h"
#include "base/json_record.h"
#include "base/rate_limits.h"
#include "base/repeated_line.h"
#include "base/thread.h"
#include "host/service/backend_error.h"
#include "transport/identity.h"

namespace quillomar::host {

/// How soon a request that the service hasn't answered is repeated.
constexpr base::Backoff kUnansweredBackoff{2s, 8s};

/// What the account has signed for this host.
enum class HostDocumentKind { TrustSnapshot, EnrollmentBinding };

/// An error reply of the account service.
struct ApiError {
    std::string error;
    JSON_RECORD(ApiError, error)
};

/// The account service, which this host asks and tells things under its own signature. Any thread may use it.
class AccountService {
 public:
    /// `base_url` has no slash at its end. `timeout`: for each request.
    AccountService(std::string base_url, std::string account_id,
                   std::shared_ptr<const transport::DeviceIdentity> host, Duration timeout)
        : base_url_(std::move(base_url)),
          account_id_(std::move(account_id)),
          host_(std::move(host)),
          timeout_(timeout) {}

    /// Whatever the service has answered. One that doesn't know the newer form of the request gets the older.
    std::expected<base::HttpReply, BackendCallError> fetch_host_document(
        HostDocumentKind kind, const std::stop_token& stop = {}) const;

    /// Tells the service that this host is online.
    std::expected<base::HttpReply, base::HttpError> report_presence(const std::stop_token& stop = {}) const;

    const std::string& host_id() const { return host_->device_id; }

 private:
    struct Request;

    /// Names the host, the account and the moment, each time with another nonce.
    Request new_request() const;
    std::expected<base::HttpReply, base::HttpError> post(std::string_view path, const Request& request,
                                                         const std::stop_token& stop) const;
    void tell_of_old_service(HostDocumentKind kind, std::string_view code) const;

    const std::string base_url_;
    const std::string account_id_;
    const std::shared_ptr<const transport::DeviceIdentity> host_;
    const Duration timeout_;
    mutable base::HttpClient client_;
    mutable base::Guarded<base::RepeatedLine> old_services_;  ///< what was said of them
};

/// Reports the host's presence at once, and then again and again for as long as the thread lives.
std::expected<base::Thread, base::IoError> start_presence(std::shared_ptr<const AccountService> service,
                                                          Duration interval);

}  // namespace quillomar::host
