#pragma once

#include <expected>
#include <memory>

#include "base/duplicate_log_filter.h"
#include "base/http.h"
#include "base/json_record.h"
#include "base/rate_limits.h"
#include "base/thread.h"
#include "host/service/backend_error.h"
#include "transport/identity.h"

namespace quillomar::host {

/// Delay before a request is repeated if the service hasn't answered.
constexpr base::Backoff kUnansweredBackoff{2s, 8s};

/// The documents that the account signs for this host.
enum class HostDocumentKind { TrustSnapshot, EnrollmentBinding };

/// The body of an error reply from the account service.
struct ApiError {
    std::string error;
    JSON_RECORD(ApiError, error)
};

/// Client for the account service. All requests are signed with the host's key. Thread-safe.
class AccountService {
 public:
    /// `base_url` must not end with a slash. `timeout` applies to each request.
    AccountService(std::string base_url, std::string account_id,
                   std::shared_ptr<const transport::DeviceIdentity> host, Duration timeout)
        : base_url_(std::move(base_url)),
          account_id_(std::move(account_id)),
          host_(std::move(host)),
          timeout_(timeout) {}

    /// Returns the service's reply, even if it is an HTTP error. If the service doesn't support the current
    /// signature format, repeats the request with the older one.
    std::expected<base::HttpReply, BackendCallError> fetch_host_document(
        HostDocumentKind kind, const std::stop_token& stop = {}) const;

    /// Reports that this host is online.
    std::expected<base::HttpReply, base::HttpError> report_presence(const std::stop_token& stop = {}) const;

    const std::string& host_id() const { return host_->device_id; }

 private:
    struct Request;

    /// Creates a request with the host, the account, the current time and a new nonce.
    Request new_request() const;
    std::expected<base::HttpReply, base::HttpError> post(std::string_view path, const Request& request,
                                                         const std::stop_token& stop) const;
    void log_old_service(HostDocumentKind kind, std::string_view code) const;

    const std::string base_url_;
    const std::string account_id_;
    const std::shared_ptr<const transport::DeviceIdentity> host_;
    const Duration timeout_;
    mutable base::HttpClient client_;
    /// Limits log lines about outdated services.
    mutable base::Guarded<base::DuplicateLogFilter> old_service_log_;
};

/// Starts a thread that reports the host's presence immediately and then at every interval, until it is
/// destroyed.
std::expected<base::Thread, base::IoError> start_presence(std::shared_ptr<const AccountService> service,
                                                          Duration interval);

}  // namespace quillomar::host
