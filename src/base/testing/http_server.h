/*
 * Runs a small HTTP/1.1 server on the loopback interface. The constructor prepares TLS, binds the
 * port and starts a thread that runs accept(), which gives each connection a thread and a Wire.
 * There, serve_one() reads a request, records it, asks the handler and writes the answer, until
 * the connection ends. Connection threads share the handler, the TLS context and the guarded list
 * of requests, so a handler must cope with concurrent calls. Destruction stops and joins the
 * accepting thread first, then the connection threads.
 */
#pragma once

#include <linux/filter.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <functional>
#include <list>
#include <map>

#include "base/broken_pipe.h"
#include "base/strings.h"
#include "base/testing/certificates.h"
#include "base/testing/loopback.h"
#include "base/thread.h"

namespace quillomar::testing {

/// An HTTP server on this machine, with or without TLS. The test provides the answers.
class HttpServer {
 public:
    struct Request {
        std::string method;
        std::string target;                          ///< path and query as received
        std::map<std::string, std::string> headers;  ///< names in lower case
        std::string body;
    };
    struct Answer {
        int status = 200;
        std::string body = "{}";
        std::string headers = "Content-Type: application/json\r\n";
        std::string raw = {};  ///< sent instead of the fields above; afterwards, the connection is closed
        bool never = false;    ///< no answer until the client gives up
        /// after this answer, the network is interrupted: no data gets through on the connection
        bool last = false;
    };
    /// Called on a separate thread per connection.
    using Handler = std::function<Answer(const Request&)>;

    struct Tls {
        CertificateAuthority::Identity identity;
        /// if set, only clients with a certificate of this authority are served
        std::string client_authority = {};
    };

    /// Listens on `port`, or on any free port if it is 0.
    explicit HttpServer(Handler handler, const std::optional<Tls>& tls = {}, std::uint16_t port = 0);

    /// Returns "http://127.0.0.1:PORT", or https with TLS.
    std::string url() const;
    /// Returns all received requests.
    std::vector<Request> requests() const { return requests_.get(); }
    std::size_t connections() const { return connections_; }

 private:
    class Wire;

    void accept(const std::stop_token& stop);
    void serve(Wire& wire);
    bool serve_one(Wire& wire);

    Handler handler_;
    std::shared_ptr<SSL_CTX> tls_;
    base::FileDescriptor listener_;
    std::uint16_t port_ = 0;
    base::Guarded<std::vector<Request>> requests_;
    std::atomic<std::size_t> connections_ = 0;
    // Used only by the accepting thread while that runs, so it needs no lock.
    std::list<base::Thread> serving_;
    // Must stay the last member: it is destroyed first, so no connection is added while serving_
    // is destroyed, and the other members outlive the threads that use them.
    base::Thread accepting_;
};

/// One connection. A stop closes it and ends all blocking calls.
class HttpServer::Wire {
 public:
    // With TLS, this blocks for the handshake. If it fails, for example because a required client
    // certificate is missing, open_ is false, so reads return std::nullopt and no request is
    // recorded.
    Wire(base::FileDescriptor socket, SSL_CTX* tls) : socket_(std::move(socket)) {
        if (!tls) return;
        ssl_.reset(SSL_new(tls), SSL_free);
        SSL_set_fd(ssl_.get(), socket_.get());
        open_ = SSL_accept(ssl_.get()) == 1;
    }

    /// Reads up to and including `end`. Returns std::nullopt if the client has closed the connection.
    std::optional<std::string> read_past(std::string_view end) {
        std::size_t found;
        // Searches the whole buffer again after each fill, so an `end` split over two reads is
        // found. Bytes after it stay in the buffer for the next read.
        while ((found = buffer_.find(end)) == std::string::npos) {
            if (!fill()) return std::nullopt;
        }
        return take(found + end.size());
    }
    std::optional<std::string> read(std::size_t size) {
        while (buffer_.size() < size) {
            if (!fill()) return std::nullopt;
        }
        return take(size);
    }
    bool write(std::string_view text) {
        while (open_ && !text.empty()) {
            const auto size = static_cast<int>(std::min<std::size_t>(text.size(), 1 << 16));
            // MSG_NOSIGNAL turns a write to a closed connection into an error instead of SIGPIPE.
            // SSL_write() has no such flag. Both may send only a part, hence the loop.
            const long sent =
                ssl_ ? SSL_write(ssl_.get(), text.data(), size)
                     : ::send(socket_.get(), text.data(), static_cast<std::size_t>(size), MSG_NOSIGNAL);
            open_ = sent > 0;
            if (open_) text.remove_prefix(static_cast<std::size_t>(sent));
        }
        return open_;
    }
    // Discards what the client sends until the connection ends or a stop shuts it down. Afterwards
    // open_ is false, so a later write() sends nothing.
    void wait_for_end() {
        while (fill()) buffer_.clear();
    }
    void lose_network() {
        // A filter that returns 0 makes the kernel drop each incoming packet before TCP handles
        // it, acknowledgements included. Outgoing packets aren't filtered.
        sock_filter nothing{.code = BPF_RET | BPF_K, .jt = 0, .jf = 0, .k = 0};
        const sock_fprog filter{.len = 1, .filter = &nothing};
        EXPECT_EQ(::setsockopt(socket_.get(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter), 0);
    }

 private:
    bool fill() {
        char bytes[4096];
        if (!open_) return false;
        const long size =
            ssl_ ? SSL_read(ssl_.get(), bytes, sizeof bytes) : ::recv(socket_.get(), bytes, sizeof bytes, 0);
        // 0 means that the peer has closed, a negative value is an error. Both end the connection
        // for good, since nothing sets open_ to true again.
        open_ = size > 0;
        if (open_) buffer_.append(bytes, static_cast<std::size_t>(size));
        return open_;
    }
    std::string take(std::size_t size) {
        std::string taken = buffer_.substr(0, size);
        buffer_.erase(0, size);
        return taken;
    }

    base::FileDescriptor socket_;
    // Declared after socket_, so it is freed before the descriptor that it uses is closed.
    std::shared_ptr<SSL> ssl_;
    std::string buffer_;
    bool open_ = true;
};

inline HttpServer::HttpServer(Handler handler, const std::optional<Tls>& tls, std::uint16_t port)
    : handler_(std::move(handler)) {
    if (tls) {
        tls_.reset(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
        // The BIO only refers to `text` and doesn't copy it, so the string must outlive the BIO.
        const auto memory = [](const std::string& text) {
            return std::unique_ptr<BIO, decltype(&BIO_free)>(
                BIO_new_mem_buf(text.data(), static_cast<int>(text.size())), &BIO_free);
        };
        const auto certificate = [&](const std::string& pem) {
            return std::unique_ptr<X509, decltype(&X509_free)>(
                PEM_read_bio_X509(memory(pem).get(), nullptr, nullptr, nullptr), &X509_free);
        };
        const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
            PEM_read_bio_PrivateKey(memory(tls->identity.private_key).get(), nullptr, nullptr, nullptr),
            &EVP_PKEY_free);
        SSL_CTX_use_certificate(tls_.get(), certificate(tls->identity.certificate).get());
        // With the certificate already set, this also fails if the key doesn't belong to it.
        EXPECT_EQ(SSL_CTX_use_PrivateKey(tls_.get(), key.get()), 1);
        if (!tls->client_authority.empty()) {
            X509_STORE_add_cert(SSL_CTX_get_cert_store(tls_.get()), certificate(tls->client_authority).get());
            // SSL_VERIFY_PEER alone would still admit clients that send no certificate.
            SSL_CTX_set_verify(tls_.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
            // OpenSSL requires a context when client certificates are verified, or resuming a
            // session fails. 4 is the length of "test".
            SSL_CTX_set_session_id_context(tls_.get(), reinterpret_cast<const unsigned char*>("test"), 4);
        }
    }
    listener_.reset(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    const int again = 1;  // the port can be reused immediately
    ::setsockopt(listener_.get(), SOL_SOCKET, SO_REUSEADDR, &again, sizeof again);
    EXPECT_EQ(::bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    // From here on, the system queues connections, so clients can connect before the new thread
    // first calls accept4().
    EXPECT_EQ(::listen(listener_.get(), 64), 0);
    ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // Started last because the thread reads listener_ and tls_ without a lock. It keeps `this`,
    // which stays valid because the atomic member prevents copies and moves.
    accepting_ =
        base::Thread::start("http-server", [this](const std::stop_token& stop) { accept(stop); }).value();
}

inline std::string HttpServer::url() const {
    return (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(port_);
}

inline void HttpServer::accept(const std::stop_token& stop) {
    while (base::wait_for_input({listener_.get()}, std::nullopt, stop).value_or(false)) {
        base::FileDescriptor socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket) continue;
        ++connections_;
        // Drops threads whose body has returned, so the list doesn't grow with each past
        // connection.
        std::erase_if(serving_, [](const base::Thread& thread) { return thread.finished(); });
        auto serving = [this, socket = std::move(socket)](const std::stop_token& over) mutable {
            const base::ScopedSigpipeBlock quiet;
            // Registered before the Wire exists, because the TLS handshake in its constructor can
            // already block. The shutdown makes blocked reads and writes return.
            const std::stop_callback cut(over, [fd = socket.get()] { ::shutdown(fd, SHUT_RDWR); });
            Wire wire(std::move(socket), tls_.get());
            serve(wire);
        };
        serving_.push_back(base::Thread::start("http-connection", std::move(serving)).value());
    }
}

inline void HttpServer::serve(Wire& wire) {
    while (serve_one(wire)) {
    }
}

/// Returns false if the connection has ended.
inline bool HttpServer::serve_one(Wire& wire) {
    const auto head = wire.read_past("\r\n\r\n");
    if (!head) return false;
    Request request;
    const std::size_t method = head->find(' ');
    request.method = head->substr(0, method);
    // For "GET /a?b HTTP/1.1", the spaces are at 3 and 8, so this takes 8 - 3 - 1 = 4 characters
    // from 4 on: "/a?b".
    request.target = head->substr(method + 1, head->find(' ', method + 1) - method - 1);
    // At the blank line that ends the head, `end` equals `line`, which stops the loop. If a name
    // occurs twice, the last value wins.
    for (std::size_t line = head->find("\r\n") + 2, end; (end = head->find("\r\n", line)) > line;
         line = end + 2) {
        const std::size_t colon = head->find(':', line);
        request.headers[base::lower_case(head->substr(line, colon - line))] =
            base::trim(std::string_view(*head).substr(colon + 1, end - colon - 1));
    }
    const std::string length = request.headers["content-length"];
    const auto body = wire.read(length.empty() ? 0 : std::stoul(length));
    if (!body) return false;
    request.body = *body;
    // Recorded before the handler runs, so the list includes requests that are never answered, but
    // none with an incomplete body.
    requests_.change([&](std::vector<Request>& all) { all.push_back(request); });

    const Answer answer = handler_(request);
    if (answer.never) wire.wait_for_end();
    if (!answer.raw.empty()) {
        wire.write(answer.raw);
        return false;
    }
    // Has to precede the write: otherwise the client could get the answer and send its next
    // request before the filter is in place.
    if (answer.last) wire.lose_network();
    // Content-Length is added here, so `headers` shouldn't contain it, and each of its lines must
    // end with "\r\n".
    return wire.write("HTTP/1.1 " + std::to_string(answer.status) + " As asked\r\n" + answer.headers +
                      "Content-Length: " + std::to_string(answer.body.size()) + "\r\n\r\n" + answer.body);
}

}  // namespace quillomar::testing
