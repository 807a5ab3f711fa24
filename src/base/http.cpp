#include "base/http.h"

#include <curl/curl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>

#include "base/broken_pipe.h"
#include "base/end_process.h"
#include "base/result.h"
#include "base/socket_address.h"
#include "base/strings.h"

namespace quillomar::base {
namespace {

using Kind = HttpError::Kind;

struct Release {
    void operator()(CURL* easy) const { curl_easy_cleanup(easy); }
    void operator()(CURLU* url) const { curl_url_cleanup(url); }
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
struct ReleaseMulti {  // CURL and CURLM are both aliases of void
    void operator()(CURLM* multi) const { curl_multi_cleanup(multi); }
};
using Url = std::unique_ptr<CURLU, Release>;
using HeaderList = std::unique_ptr<curl_slist, Release>;

std::unexpected<HttpError> refused(std::string why) { return fail(HttpError{Kind::Refused, std::move(why)}); }

std::string part_of(const Url& url, CURLUPart part) {
    char* text = nullptr;
    if (curl_url_get(url.get(), part, &text, 0) != CURLUE_OK) return {};
    std::string copy(text);
    curl_free(text);
    return copy;
}

bool is_this_machine(std::string_view host) {
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    const auto ip = IpAddress::parse(host);
    return host == "localhost" || (ip && ip->is_loopback());
}

std::expected<HeaderList, HttpError> header_list(const HttpRequest& request) {
    HeaderList list;
    auto add = [&](const std::string& line) {
        curl_slist* longer = curl_slist_append(list.get(), line.c_str());
        if (!longer) end_process("out of memory");
        (void)list.release();
        list.reset(longer);
    };
    for (const auto& [name, value] : request.headers) {
        if (name.empty() || name.find_first_of(": ;") != std::string::npos || has_control_characters(name)) {
            return refused("invalid HTTP header name");
        }
        if (has_control_characters(value)) return refused("invalid value of HTTP header " + name);
        add(value.empty() ? name + ";" : fmt::format("{}: {}", name, value));
    }
    add(request.body.empty() ? "Content-Type:" : "Content-Type: " + request.content_type);
    add("Expect:");  // sends the body without waiting for a confirmation
    return list;
}

Kind kind_of(CURLcode code) {
    switch (code) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY: return Kind::Lookup;
        case CURLE_COULDNT_CONNECT: return Kind::Connect;
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CIPHER:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
        case CURLE_SSL_ISSUER_ERROR: return Kind::Tls;
        case CURLE_OPERATION_TIMEDOUT: return Kind::Timeout;
        default: return Kind::Broken;
    }
}

curl_blob blob_of(const std::string& text) {
    return {const_cast<char*>(text.data()), text.size(), CURL_BLOB_NOCOPY};
}

}  // namespace

/// Performs one request at a time, and keeps the connection open for the next one.
class HttpClient::Connection {
 public:
    Connection() {
        static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
        if (ready == CURLE_OK) {
            easy_.reset(curl_easy_init());
            multi_.reset(curl_multi_init());
        }
        if (!easy_ || !multi_) end_process("cannot set up HTTP");
    }
    ~Connection() {
        const ScopedSigpipeBlock quiet;  // TLS sends a closing message, even if the peer is gone
        easy_.reset();
        multi_.reset();
    }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    std::expected<HttpReply, HttpError> exchange(const HttpRequest& request, const Settings& settings,
                                                 const std::stop_token& stop);

 private:
    struct Body {
        std::string bytes;
        std::size_t limit;
        bool too_long = false;
    };
    static std::size_t take_body(char* bytes, std::size_t, std::size_t size, void* body);

    template <typename Value>
    void set(CURLoption option, Value value) {
        if (curl_easy_setopt(easy_.get(), option, value) != CURLE_OK) end_process("cannot set up HTTP");
    }
    HttpReply reply(std::string body);
    std::uint16_t status() const;
    bool was_connecting() const;
    void set_trust(const Settings& settings);
    void set_body(const HttpRequest& request);
    /// Returns std::nullopt if a stop was requested.
    std::optional<CURLcode> perform(const std::stop_token& stop);
    void doubt_open_connection();

    std::unique_ptr<CURLM, ReleaseMulti> multi_;
    std::unique_ptr<CURL, Release> easy_;
};

std::expected<HttpReply, HttpError> HttpClient::Connection::exchange(const HttpRequest& request,
                                                                     const Settings& settings,
                                                                     const std::stop_token& stop) {
    const Url url(curl_url());
    if (!url || curl_url_set(url.get(), CURLUPART_URL, request.url.c_str(), CURLU_PATH_AS_IS) != CURLUE_OK) {
        return refused("invalid URL");
    }
    const bool local = is_this_machine(part_of(url, CURLUPART_HOST));
    const std::string scheme = part_of(url, CURLUPART_SCHEME);
    if (scheme != "https" && (scheme != "http" || !(local || settings.plain_http_anywhere))) {
        return refused("only https is allowed beyond this machine");
    }
    TRY(const HeaderList headers, header_list(request));

    Body body{.bytes = {}, .limit = request.reply_limit};
    std::array<char, CURL_ERROR_SIZE> message{};
    curl_easy_reset(easy_.get());
    set(CURLOPT_CURLU, url.get());
    set(CURLOPT_PROTOCOLS_STR, "https,http");
    set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    if (local) set(CURLOPT_PROXY, "");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // a timeout doesn't wait for a slow name resolution
    const auto limit = [](Duration timeout) {
        // 0 means no limit
        return std::max(1L, long{std::chrono::ceil<std::chrono::milliseconds>(timeout).count()});
    };
    set(CURLOPT_TIMEOUT_MS, limit(request.timeout));
    set(CURLOPT_CONNECTTIMEOUT_MS, limit(request.connect_timeout));
    set(CURLOPT_HTTPHEADER, headers.get());
    set(CURLOPT_WRITEFUNCTION, &take_body);
    set(CURLOPT_WRITEDATA, static_cast<void*>(&body));
    set(CURLOPT_ERRORBUFFER, message.data());
    set_trust(settings);
    set_body(request);

    const std::optional<CURLcode> code = perform(stop);
    set(CURLOPT_ERRORBUFFER, nullptr);
    if (code == CURLE_OK) return reply(std::move(body.bytes));

    HttpError error{Kind::Stopped, "request cancelled", status()};
    if (body.too_long) {
        error.kind = Kind::ReplyTooLong;
        error.message = fmt::format("reply longer than {} bytes", body.limit);
    } else if (code) {
        error.kind = code == CURLE_OPERATION_TIMEDOUT && was_connecting() ? Kind::Connect : kind_of(*code);
        error.message = message[0] ? message.data() : curl_easy_strerror(*code);
    }
    return fail(std::move(error));
}

std::uint16_t HttpClient::Connection::status() const {
    long status = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &status);
    return static_cast<std::uint16_t>(status);
}

/// Returns true if the name was resolved but no connection was established, neither a new nor an existing
/// one.
bool HttpClient::Connection::was_connecting() const {
    curl_off_t looked_up = 0, connected = 0, ready = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_NAMELOOKUP_TIME_T, &looked_up);
    curl_easy_getinfo(easy_.get(), CURLINFO_CONNECT_TIME_T, &connected);
    curl_easy_getinfo(easy_.get(), CURLINFO_PRETRANSFER_TIME_T, &ready);
    return looked_up > 0 && connected == 0 && ready == 0;
}

HttpReply HttpClient::Connection::reply(std::string body) {
    long version = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_HTTP_VERSION, &version);
    HttpReply reply{
        .status = status(), .body = std::move(body), .http_1_0 = version == CURL_HTTP_VERSION_1_0};
    const curl_header* header = nullptr;
    while ((header = curl_easy_nextheader(easy_.get(), CURLH_HEADER, -1, const_cast<curl_header*>(header)))) {
        reply.headers.push_back({header->name, header->value});
    }
    return reply;
}

void HttpClient::Connection::set_trust(const Settings& settings) {
    set(CURLOPT_SSLVERSION, CURL_SSLVERSION_TLSv1_2);
    if (settings.authorities) {
        curl_blob authorities = blob_of(*settings.authorities);
        set(CURLOPT_CAINFO_BLOB, &authorities);
        set(CURLOPT_CAPATH, nullptr);
    }
    if (!settings.certificate.empty()) {
        curl_blob certificate = blob_of(settings.certificate);
        curl_blob key = blob_of(settings.private_key);
        set(CURLOPT_SSLCERT_BLOB, &certificate);
        set(CURLOPT_SSLKEY_BLOB, &key);
    }
}

void HttpClient::Connection::set_body(const HttpRequest& request) {
    if (request.method != "GET" && request.method != "DELETE") {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        set(CURLOPT_POSTFIELDS, request.body.data());
    }
    set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
}

std::optional<CURLcode> HttpClient::Connection::perform(const std::stop_token& stop) {
    constexpr int kMaxWaitMs = 10'000;  // libcurl has its own timeouts, and a stop request wakes it
    const ScopedSigpipeBlock quiet;
    const std::stop_callback wake(stop, [this] { curl_multi_wakeup(multi_.get()); });
    curl_multi_add_handle(multi_.get(), easy_.get());
    int running = 1;
    while (running > 0 && !stop.stop_requested()) {
        if (curl_multi_perform(multi_.get(), &running) != CURLM_OK) break;
        if (running > 0) curl_multi_poll(multi_.get(), nullptr, 0, kMaxWaitMs, nullptr);
    }
    int left = 0;
    const CURLMsg* done = curl_multi_info_read(multi_.get(), &left);
    std::optional<CURLcode> code;
    if (done) code = done->data.result;
    if (code == CURLE_OK) doubt_open_connection();
    curl_multi_remove_handle(multi_.get(), easy_.get());
    return code;
}

/// By the next request, the network may have changed, so that the open connection no longer works. If there
/// is no answer, the request is soon repeated on a new connection.
void HttpClient::Connection::doubt_open_connection() {
    constexpr unsigned kTimeoutMs = 3000;
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(easy_.get(), CURLINFO_ACTIVESOCKET, &socket);
    if (socket == CURL_SOCKET_BAD) return;
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &kTimeoutMs, sizeof kTimeoutMs);
}

std::size_t HttpClient::Connection::take_body(char* bytes, std::size_t, std::size_t size, void* to) {
    Body& body = *static_cast<Body*>(to);
    if (size > body.limit - body.bytes.size()) {
        body.too_long = true;
        return 0;
    }
    body.bytes.append(bytes, size);
    return size;
}

HttpClient::HttpClient(Settings settings) : settings_(std::move(settings)) {}
HttpClient::~HttpClient() = default;

std::expected<HttpReply, HttpError> HttpClient::send(const HttpRequest& request,
                                                     const std::stop_token& stop) {
    auto connection = idle_.change([](Connections& idle) {
        if (idle.empty()) return std::unique_ptr<Connection>();
        auto last = std::move(idle.back());
        idle.pop_back();
        return last;
    });
    if (!connection) connection = std::make_unique<Connection>();
    auto reply = connection->exchange(request, settings_, stop);
    idle_.change([&](Connections& idle) { idle.push_back(std::move(connection)); });
    return reply;
}

std::optional<std::string> https_base_host(const std::string& url) {
    if (url.find_first_of("?#") != std::string::npos || has_control_characters(url)) return std::nullopt;
    const Url parsed(curl_url());
    if (!parsed || curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), CURLU_PATH_AS_IS) != CURLUE_OK)
        return std::nullopt;
    if (part_of(parsed, CURLUPART_SCHEME) != "https" || !part_of(parsed, CURLUPART_USER).empty() ||
        !part_of(parsed, CURLUPART_PASSWORD).empty()) {
        return std::nullopt;
    }
    return part_of(parsed, CURLUPART_HOST);
}

std::string url_escaped(std::string_view text) {
    constexpr std::string_view kPlain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_~";
    const bool only_dots = text.find_first_not_of('.') == std::string_view::npos;  // "..", the parent folder
    std::string escaped;
    for (const char c : text) {
        if (kPlain.find(c) != std::string_view::npos || (c == '.' && !only_dots)) {
            escaped += c;
        } else {
            escaped += fmt::format("%{:02X}", static_cast<unsigned char>(c));
        }
    }
    return escaped;
}

}  // namespace quillomar::base
