#pragma once

#include "base/json_record.h"
#include "client/account/account_error.h"

/// The account service: JSON over HTTPS, or in the clear with this machine alone.
namespace quillomar::client {

/// Shared by all calls, so that they share its connections.
base::HttpClient& account_http_client();

/// A base URL as calls need it: without the "/" at its end. A blank one means the official service.
std::string normalize_base_url(std::string_view text);

struct ServiceRequest {
    std::string method = "GET";
    std::string path;  ///< with the query; whoever puts an id into it escapes it
    std::string body = {};
    std::vector<base::HttpHeader> headers = {};
};

template <typename Record>
ServiceRequest post(const std::string& path, const Record& body) {
    return {.method = "POST", .path = path, .body = base::write_json(body)};
}

/// Gives every reply, errors too. `token` shows who is asking.
AccountResult<base::HttpReply> send_request(const std::string& base_url, ServiceRequest request,
                                            const std::optional<std::string>& token = {});

/// The record that a successful reply holds, or what an error reply means.
template <typename Record>
AccountResult<Record> parse_json(const base::HttpReply& reply) {
    if (!reply.ok()) return fail(AccountError::from_reply(reply));
    auto record = base::read_json<Record>(reply.body);
    if (!record) return account_error(AccountError::Kind::JsonError, record.error());
    return *std::move(record);
}

/// Both at once.
template <typename Record>
AccountResult<Record> ask_service(const std::string& base_url, ServiceRequest request,
                                  const std::optional<std::string>& token = {}) {
    TRY(const base::HttpReply reply, send_request(base_url, std::move(request), token));
    return parse_json<Record>(reply);
}

}  // namespace quillomar::client
