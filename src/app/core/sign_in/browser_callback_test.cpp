#include "app/core/sign_in/browser_callback.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

struct BrowserCallbackTest : ::testing::Test {
    /// Sends a request in two parts, and returns the complete reply.
    std::string ask(std::string head, const char* address_of_callback = "127.0.0.1") {
        head += "\r\n\r\n";
        const auto ip = base::IpAddress::parse(address_of_callback).value();
        const auto stream = base::TcpStream::connect({ip, port}).value();
        EXPECT_TRUE(stream.write_all(bytes_of(head).first(10)));
        QCoreApplication::processEvents();
        EXPECT_TRUE(stream.write_all(bytes_of(head).subspan(10)));
        std::string reply;
        std::array<std::uint8_t, 4096> buffer;
        EXPECT_TRUE(wait_until([&] {
            const auto count = stream.try_read(buffer);
            if (count) reply += text_of(ByteView(buffer).first(*count));
            return count && *count == 0;
        }));
        return reply;
    }

    const std::unique_ptr<BrowserCallback> callback = BrowserCallback::listen("right").value();
    const std::string address = callback->address();
    const std::uint16_t port = static_cast<std::uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
    const QFuture<std::string> code = callback->code();
};

TEST_F(BrowserCallbackTest, AcceptsOnlyRequestsWithTheRightState) {
    const std::pair<std::string, const char*> cases[] = {
        {"GET /cb?state=wrong&code=1 HTTP/1.1", "400"},
        {"GET /cb?code=1 HTTP/1.1", "400"},
        {"GET /cb?state=right&code= HTTP/1.1", "400"},
        {"GET / HTTP/1.1", "404"},
        {"GET /cb/?state=right&code=1 HTTP/1.1", "404"},
        {"POST /cb?state=right&code=1 HTTP/1.1", "404"},
        {"GET /cb?state=right&code=1 HTTP/1.1\r\nHost: example.com", "404"},
        {"GET /cb?state=right&code=1 HTTP/1.1\r\nHost: 127.0.0.1:1", "404"},
        {"nonsense", "404"},
    };
    for (const auto& [head, status] : cases) {
        const std::string reply = ask(head);
        EXPECT_EQ(reply.substr(9, 3), status) << head;
        EXPECT_EQ(reply.ends_with("\r\n\r\n"), status == std::string_view("404")) << reply;
    }
    EXPECT_FALSE(code.isFinished());

    const std::string host = "\r\nhost: localhost:" + std::to_string(port);
    const std::string reply = ask("GET /cb?state=right&code=a%2Fb HTTP/1.1" + host);
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 200 OK\r\n")) << reply;
    EXPECT_NE(reply.find("Cache-Control: no-store"), std::string::npos);
    EXPECT_NE(reply.find("You are signed in and can close this page."), std::string::npos);
    EXPECT_EQ(result(code), "a/b");
    EXPECT_TRUE(ask("GET /cb?state=right&code=other HTTP/1.1").starts_with("HTTP/1.1 200"));
}

TEST_F(BrowserCallbackTest, AcceptsIpv4MappedIpv6Addresses) {
    const std::string reply = ask("GET /cb?state=right&code=1 HTTP/1.1", "::ffff:127.0.0.1");
    EXPECT_TRUE(reply.starts_with("HTTP/1.1 200 OK\r\n")) << reply;
}

/// Other users can see the state on the browser's command line.
TEST_F(BrowserCallbackTest, ConnectionsOfOtherUsersAreClosedAndDontDelayTheBrowser) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can act as another user";
    constexpr uid_t kNobody = 65534;
    ::setfsuid(kNobody);  // sets the owner of sockets that this thread creates
    std::vector<base::TcpStream> streams;
    streams.reserve(500);
    for (int i = 0; i < 500; ++i)
        streams.push_back(base::TcpStream::connect({base::IpAddress::v4(127, 0, 0, 1), port}).value());
    ::setfsuid(::geteuid());
    const auto start = base::monotonic_now();
    EXPECT_TRUE(ask("GET /cb?state=right&code=1 HTTP/1.1").starts_with("HTTP/1.1 200 OK\r\n"));
    EXPECT_LT(base::monotonic_now() - start, 5s);
    std::array<std::uint8_t, 1> buffer;
    for (const base::TcpStream& stream : streams)
        EXPECT_TRUE(wait_until([&] { return stream.try_read(buffer) == 0; }));
}

}  // namespace
}  // namespace quillomar::app::testing
