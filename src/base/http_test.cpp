#include "base/http.h"

#include <gtest/gtest.h>

#include "base/tcp_stream.h"
#include "base/testing/eventually.h"
#include "base/testing/http_server.h"
#include "base/testing/loopback.h"

namespace quillomar::base {
namespace {

using Kind = HttpError::Kind;
using testing::HttpServer;

HttpServer::Answer echo(const HttpServer::Request& request) {
    return {.status = 201, .body = request.method + " " + request.target + " " + request.body};
}

TEST(Http, ReusesTheConnectionForSeveralRequests) {
    HttpServer server(echo);
    HttpClient client;
    const auto reply = client.send({.method = "POST",
                                    .url = server.url() + "/a/" + url_escaped("b/../c d?") + "/e",
                                    .headers = {{"Authorization", "Bearer secret"}, {"X-Empty", ""}},
                                    .body = "{}"});
    ASSERT_TRUE(reply) << reply.error().message;
    EXPECT_EQ(reply->status, 201);
    EXPECT_TRUE(reply->ok());
    EXPECT_EQ(reply->body, "POST /a/b%2F..%2Fc%20d%3F/e {}");
    ASSERT_EQ(reply->headers.size(), 2u);
    EXPECT_EQ(reply->headers[0].value, "application/json");

    EXPECT_EQ(client.send({.url = server.url() + "/x/../y"})->body, "GET /x/../y ");
    EXPECT_EQ(client.send({.method = "POST", .url = server.url()})->body, "POST / ");
    EXPECT_EQ(client.send({.method = "DELETE", .url = server.url()})->body, "DELETE / ");
    EXPECT_EQ(server.connections(), 1u);

    const auto seen = server.requests();
    EXPECT_EQ(seen[0].headers.at("authorization"), "Bearer secret");
    EXPECT_EQ(seen[0].headers.at("x-empty"), "");
    EXPECT_EQ(seen[0].headers.at("content-type"), "application/json");
    EXPECT_EQ(seen[2].headers.count("content-type"), 0u);
    EXPECT_EQ(seen[2].headers.at("content-length"), "0");
}

TEST(Http, RefusesToSendUnsafeRequests) {
    HttpServer server(echo);
    HttpClient client;
    const std::vector<HttpRequest> unsafe = {
        {.url = "http://192.0.2.1/"},
        {.url = "http://localhost.example/"},
        {.url = "file:///etc/hostname"},
        {.url = "127.0.0.1"},
        {.url = server.url() + "/a b\r\nX: y"},
        {.url = server.url(), .headers = {{"Authorization", "Bearer a\r\nX-Admin: 1"}}},
        {.url = server.url(), .headers = {{"X-Code", std::string("1\0002", 3)}}},
        {.url = server.url(), .headers = {{"X: y", "z"}}},
    };
    for (const HttpRequest& request : unsafe) {
        const auto reply = client.send(request);
        ASSERT_FALSE(reply) << request.url;
        EXPECT_EQ(reply.error().kind, Kind::Refused) << request.url;
    }
    EXPECT_TRUE(server.requests().empty());
}

TEST(Http, ReportsTheKindOfEachFailure) {
    HttpServer server([](const HttpServer::Request& request) -> HttpServer::Answer {
        if (request.target == "/moved") return {.status = 302, .headers = "Location: /\r\n"};
        if (request.target == "/long") return {.body = std::string(101, 'x')};
        if (request.target == "/cut") return {.raw = "HTTP/1.1 503 No\r\nContent-Length: 9\r\n\r\nhalf"};
        if (request.target == "/slow") return {.never = true};
        return {.raw = "nonsense"};
    });
    HttpClient client;
    auto get = [&](const std::string& path) {
        const Duration timeout = path == "/slow" ? 100ms : 30s;
        return client.send({.url = server.url() + path, .timeout = timeout, .reply_limit = 100});
    };
    EXPECT_EQ(get("/moved")->status, 302);
    EXPECT_EQ(get("/slow").error().kind, Kind::Timeout) << "on a reused connection";
    EXPECT_EQ(get("/long").error().kind, Kind::ReplyTooLong);
    EXPECT_EQ(get("/cut").error().kind, Kind::Broken);
    EXPECT_EQ(get("/cut").error().status, 503);
    EXPECT_EQ(get("/slow").error().kind, Kind::Timeout);
    EXPECT_EQ(get("/").error().kind, Kind::Broken);
    // the TCP port with the same number is free, or refuses the connection, too
    const auto silent_socket = testing::loopback_socket();
    EXPECT_EQ(client.send({.url = "http://" + silent_socket.local_address()->text()}).error().kind,
              Kind::Connect);
}

TEST(Http, HandshakeHasAShorterTimeout) {
    const auto silent = TcpListener::bind(testing::kLoopback).value();
    const auto reply = HttpClient().send(
        {.url = "https://" + silent.local_address()->text(), .timeout = 20s, .connect_timeout = 500ms});
    EXPECT_EQ(reply.error().kind, Kind::Connect);
}

TEST(Http, ReplacesAConnectionThatTheServerHasClosed) {
    HttpServer server([](const HttpServer::Request& request) -> HttpServer::Answer {
        return {.body = request.body, .last = request.body == "first"};
    });
    HttpClient client;
    EXPECT_EQ(client.send({.method = "POST", .url = server.url(), .body = "first"})->body, "first");
    const Instant start = monotonic_now();
    const auto reply = client.send({.method = "POST", .url = server.url(), .body = "second"});
    ASSERT_TRUE(reply) << reply.error().message;
    EXPECT_EQ(reply->body, "second");
    EXPECT_LT(monotonic_now() - start, 10s);
    EXPECT_EQ(server.connections(), 2u);
}

TEST(Http, StopRequestCancelsARequest) {
    HttpServer server([](const HttpServer::Request&) { return HttpServer::Answer{.never = true}; });
    HttpClient client;
    auto asking = Thread::start("asking", [&](const std::stop_token& stop) {
        EXPECT_EQ(client.send({.url = server.url()}, stop).error().kind, Kind::Stopped);
    });
    while (server.requests().empty()) std::this_thread::sleep_for(1ms);
    asking->request_stop();
    EXPECT_TRUE(asking->join_until(monotonic_now() + testing::kTimeout));
}

TEST(Http, VerifiesServerAndClientCertificates) {
    const testing::CertificateAuthority authority, other_authority;
    const auto me = authority.issue("DNS:client");
    const auto kind = [](HttpServer& server, HttpClient::Settings settings) {
        const auto reply = HttpClient(std::move(settings)).send({.url = server.url()});
        return reply ? std::nullopt : std::optional(reply.error().kind);
    };
    HttpServer server(echo, HttpServer::Tls{authority.issue("IP:127.0.0.1"), authority.certificate()});
    HttpServer other(echo, HttpServer::Tls{authority.issue("DNS:elsewhere"), authority.certificate()});
    const std::string trusted = authority.certificate();
    EXPECT_EQ(kind(server, {trusted, me.certificate, me.private_key}), std::nullopt);
    EXPECT_EQ(kind(other, {trusted, me.certificate, me.private_key}), Kind::Tls);
    EXPECT_EQ(kind(server, {std::nullopt, me.certificate, me.private_key}), Kind::Tls);
    EXPECT_EQ(kind(server, {other_authority.certificate(), me.certificate, me.private_key}), Kind::Tls);
    EXPECT_NE(kind(server, {trusted}), std::nullopt) << "client without a certificate";
    EXPECT_EQ(server.requests().size(), 1u);
}

TEST(Http, EscapesAStringAsOnePathSegment) {
    EXPECT_EQ(url_escaped("a-B_9~."), "a-B_9~.");
    EXPECT_EQ(url_escaped(".."), "%2E%2E");
    EXPECT_EQ(url_escaped("ä&=%"), "%C3%A4%26%3D%25");
    EXPECT_EQ(http_status_phrase(404), "Not Found");
    EXPECT_EQ(http_status_phrase(599), "");
}

}  // namespace
}  // namespace quillomar::base
