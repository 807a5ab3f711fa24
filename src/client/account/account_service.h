#pragma once

#include "base/json_record.h"
#include "client/account/account_error.h"

/// Communicates with the account service: JSON over HTTPS. Unencrypted HTTP is only allowed on this machine.
namespace quillomar::client {

/// Returns the HTTP client that all calls share, so that they reuse its connections.
base::HttpClient& account_http_client();

/// Returns a base URL without spaces around it or "/" at its end. If `text` is blank, returns the URL of the
/// official service.
std::string normalize_base_url(std::string_view text);

struct ServiceRequest {
    std::string method = "GET";
    std::string path;  ///< includes the query; ids in it must be escaped
    std::string body = {};
    std::vector<base::HttpHeader> headers = {};
};

template <typename Record>
ServiceRequest post(const std::string& path, const Record& body) {
    return {.method = "POST", .path = path, .body = base::write_json(body)};
}

/// Sends a request, with `token` as authorization. Returns any reply, including errors.
AccountResult<base::HttpReply> send_request(const std::string& base_url, ServiceRequest request,
                                            const std::optional<std::string>& token = {});

/// Returns the record that a successful reply contains, or the error that the reply reports.
template <typename Record>
AccountResult<Record> parse_json(const base::HttpReply& reply) {
    if (!reply.ok()) return fail(AccountError::from_reply(reply));
    auto record = base::read_json<Record>(reply.body);
    if (!record) return account_error(AccountError::Kind::JsonError, record.error());
    return *std::move(record);
}

/// Sends a request and parses the reply.
template <typename Record>
AccountResult<Record> ask_service(const std::string& base_url, ServiceRequest request,
                                  const std::optional<std::string>& token = {}) {
    TRY(const base::HttpReply reply, send_request(base_url, std::move(request), token));
    return parse_json<Record>(reply);
}

}  // namespace quillomar::client
