#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_record.h"

/// What can go wrong with a request to the account service, and how to read its replies.
namespace quillomar::app {

/// The hosts that an account may reach: all of them, or these.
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
/// Nothing when any of it is not as it should be: half a scope would say something else.
std::optional<HostAccessScope> parse_host_access_scope(const base::JsonValue& value);

/// Why a request brought nothing.
struct AccountApiError {
    enum class Kind {
        Refused,  ///< `error` is the service's code, or "http_503", or one of ours: "token_expired" (there is
                  ///< no token), "network_timeout", "invalid_response"
        NotRenewed,  ///< the token has expired, and `error` is why there is no new one
        NotSent,     ///< the service couldn't be reached; `message` says why
    };
    Kind kind = Kind::Refused;
    std::string error;
    std::string message = {};
    std::optional<std::string> reason_code = {};
    std::optional<HostAccessScope> scope = {};
    std::optional<int> status = {};  ///< of the reply

    /// The token can't be renewed because nobody is signed in any more.
    bool session_ended() const;
    /// For a person who wants to know more: the code with the message.
    std::string text() const;
};
template <typename T>
using ApiResult = std::expected<T, AccountApiError>;

/// Codes of a reply that a newer access token would have got round.
bool is_token_expiry_word(std::string_view code);

/// What an error reply says.
AccountApiError parse_api_error(std::string_view body, int status);

/// A reply's body as a record. One that can't be read gives "invalid_response"; an earlier error stays.
template <typename Record>
ApiResult<Record> read_reply(const ApiResult<std::string>& body) {
    if (!body) return std::unexpected(body.error());
    auto record = base::read_json<Record>(*body);
    if (!record)
        return std::unexpected(AccountApiError{.error = "invalid_response", .message = record.error()});
    return *std::move(record);
}

}  // namespace quillomar::app
