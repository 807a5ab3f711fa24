#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"

/// Errors of requests to the account service, and functions that read its error replies.
namespace quillomar::app {

/// The hosts that an account may access: all of them, or only the listed ones.
struct HostAccessScope {
    struct ScopedHost {
        std::string host_id;
        std::optional<std::string> display_id = {};
        std::optional<std::string> label = {};
        bool operator==(const ScopedHost&) const = default;
    };
    bool all_hosts = false;
    std::vector<ScopedHost> hosts = {};
    bool operator==(const HostAccessScope&) const = default;
};
/// Returns std::nullopt if any part is invalid, because an incomplete scope would have another meaning.
std::optional<HostAccessScope> parse_host_access_scope(const base::JsonValue& value);

/// The reason why a request to the account service has failed.
struct AccountApiError {
    enum class Kind {
        /// `error` is the service's code, or "http_503", or one of the app's own codes: "token_expired"
        /// (there is no token), "network_timeout", "invalid_response"
        Refused,
        NotRenewed,  ///< the token has expired, and `error` is the reason why it couldn't be renewed
        NotSent,     ///< the service couldn't be reached; see `message`
    };
    Kind kind = Kind::Refused;
    std::string error;
    std::string message = {};
    std::optional<std::string> reason_code = {};
    std::optional<HostAccessScope> scope = {};
    std::optional<int> status = {};  ///< HTTP status of the reply

    /// Returns true if the token can't be renewed because no user is signed in any longer.
    bool session_ended() const;
    /// Returns the code and the message, for the details that experts can open.
    std::string text() const;
};
template <typename T>
using ApiResult = std::expected<T, AccountApiError>;

/// Returns true for error codes that a new access token can resolve.
bool is_token_expiry_code(std::string_view code);

/// Parses an error reply.
AccountApiError parse_api_error(std::string_view body, int status);

/// Parses the body of a reply. Returns "invalid_response" if that fails, and passes on an earlier error.
template <typename Record>
ApiResult<Record> read_reply(const ApiResult<std::string>& body) {
    if (!body) return std::unexpected(body.error());
    auto record = base::read_json<Record>(*body);
    if (!record)
        return std::unexpected(AccountApiError{.error = "invalid_response", .message = record.error()});
    return *std::move(record);
}

}  // namespace quillomar::app
