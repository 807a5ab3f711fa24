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

/// Talking to HTTP services: over TLS, or in the clear with this machine alone.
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
    std::string content_type = "application/json";  ///< of the body, if there is one

    Duration timeout = 30s;                     ///< from looking up the name to the last byte of the reply
    Duration connect_timeout = 30s;             ///< the part of it after which the connection must stand
    std::size_t reply_limit = 8 * 1024 * 1024;  ///< a longer body is an error
};

/// Whatever the service has answered. Redirects are not followed.
struct HttpReply {
    std::uint16_t status = 0;
    std::string body;
    std::vector<HttpHeader> headers = {};  ///< as they came
    bool http_1_0 = false;                 ///< from an old server

    bool ok() const { return status >= 200 && status <= 299; }
};

struct HttpError {
    enum class Kind {
        Refused,  ///< by us: the URL or a header is not one to send
        Lookup,
        Connect,
        Tls,
        Timeout,
        Stopped,
        ReplyTooLong,
        Broken,  ///< the connection, or what came over it
    };
    Kind kind;
    std::string message;
    std::uint16_t status = 0;  ///< of a reply that had begun
};

/// Sends requests, from any number of threads at once, and keeps connections open for the next ones.
class HttpClient {
 public:
    /// Certificates and keys are PEM texts.
    struct Settings {
        std::optional<std::string> authorities;  ///< whom to trust, instead of the system's store
        std::string certificate = {};            ///< shown to the service, with its chain
        std::string private_key = {};
        bool plain_http_anywhere = false;  ///< for an operator who asks for it; else with this machine only
    };

    HttpClient() : HttpClient(Settings()) {}
    explicit HttpClient(Settings settings);
    ~HttpClient();

    /// Returns as soon as the stop comes.
    std::expected<HttpReply, HttpError> send(const HttpRequest& request, const std::stop_token& stop = {});

 private:
    class Connection;
    using Connections = std::vector<std::unique_ptr<Connection>>;

    const Settings settings_;
    Guarded<Connections> idle_;
};

/// The host of a URL that paths can be put behind, to be asked over TLS; nothing for one that has more than a
/// host, a port and a path, or isn't https.
std::optional<std::string> https_base_host(const std::string& url);

/// An id or another text as one segment of a URL's path, or as a value in its query, whatever it holds.
std::string url_escaped(std::string_view text);

/// "Not Found" for 404; nothing for a number without a registered phrase.
std::string_view http_status_phrase(std::uint16_t status);

}  // namespace quillomar::base
