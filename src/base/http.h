#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/guarded.h"

/// HTTP client. Uses TLS, except for services on this machine.
namespace quillomar::base {

struct HttpHeader {
    std::string name;
    std::string value;
};

struct HttpRequest {
    std::string method = "GET";
    std::string url;
    std::vector<HttpHeader> headers = {};
    std::string body = {};
    std::string content_type = "application/json";  ///< type of the body, if there is one

    Duration timeout = 30s;                     ///< from the name resolution to the last byte of the reply
    Duration connect_timeout = 30s;             ///< part of the timeout for establishing the connection
    std::size_t reply_limit = 8 * 1024 * 1024;  ///< maximum size of the reply's body
};

/// A reply with any status. Redirects are not followed.
struct HttpReply {
    std::uint16_t status = 0;
    std::string body;
    std::vector<HttpHeader> headers = {};  ///< names and values as received
    bool http_1_0 = false;                 ///< true for replies of old servers

    bool ok() const { return status >= 200 && status <= 299; }
};

struct HttpError {
    enum class Kind {
        Refused,  ///< not sent, because the URL or a header is invalid
        Lookup,
        Connect,
        Tls,
        Timeout,
        Stopped,
        ReplyTooLong,
        Broken,  ///< the connection failed, or the reply was invalid
    };
    Kind kind;
    std::string message;
    std::uint16_t status = 0;  ///< status of an incomplete reply
};

/// Sends requests and reuses connections. Thread-safe.
class HttpClient {
 public:
    /// Certificates and keys are in PEM format.
    struct Settings {
        std::optional<std::string> authorities;  ///< trusted authorities, instead of the system's
        std::string certificate = {};            ///< client certificate with its chain
        std::string private_key = {};
        bool plain_http_anywhere = false;  ///< allows HTTP without TLS for services on other machines, too
    };

    HttpClient() : HttpClient(Settings()) {}
    explicit HttpClient(Settings settings);
    ~HttpClient();

    /// Sends a request and waits for the reply. Returns immediately if a stop is requested.
    std::expected<HttpReply, HttpError> send(const HttpRequest& request, const std::stop_token& stop = {});

 private:
    class Connection;
    using Connections = std::vector<std::unique_ptr<Connection>>;

    const Settings settings_;
    Guarded<Connections> idle_;
};

/// Returns the base URL for requests to an https service, or std::nullopt if the URL isn't https or consists
/// of more than a host, a port and a path.
std::optional<std::string> https_base_host(const std::string& url);

/// Escapes any string for use as a segment of a URL's path, or as a value in its query.
std::string url_escaped(std::string_view text);

/// Returns "Not Found" for 404, and an empty string for unregistered codes.
std::string_view http_status_phrase(std::uint16_t status);

}  // namespace quillomar::base
