#include "pop/report/api_reporter.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "base/testing/http_server.h"

namespace quillomar::pop {
namespace {

using nlohmann::json;
using ::testing::ElementsAre;
using testing::HttpServer;

/// A reporting API that accepts everything unless a test changes that.
class ApiReporterTest : public ::testing::Test {
 protected:
    using Keys = std::vector<std::string>;

    HttpServer::Answer answer(const HttpServer::Request& request) {
        const std::string token = request.headers.at("authorization");
        if (token != "Bearer " + token_.get()) return {.status = 401};
        if (request.target == "/api/heartbeat") {
            heartbeats_.change([&](auto& all) { all.push_back(request.body); });
            return {};
        }
        json results = json::array();
        const json document = json::parse(request.body);
        for (const json& event : document.at("events")) {
            results.push_back({{"session_key", event.at("session_key")}, {"status", status_.get()}});
            posted_.change([&](Keys& keys) { keys.push_back(event.at("session_key")); });
        }
        return {.body = json{{"results", results}}.dump()};
    }
    Keys posted(std::size_t count) {
        posted_.wait_until(base::monotonic_now() + testing::kTimeout,
                           [&](const Keys& keys) { return keys.size() >= count; });
        return posted_.get();
    }
    static SessionOpened session(const std::string& key) {
        SessionOpened opened;
        opened.session.key = key;
        opened.session.connection_id = 7;
        opened.session.host_id = "host";
        opened.session.client_addr = *base::SocketAddress::parse("[2001:db8::1]:2");
        opened.session.host_addr = *base::SocketAddress::parse("192.0.2.1:1");
        return opened;
    }
    std::unique_ptr<ApiReporter> start() {
        return ApiReporter::start({service_.url() + "/api", "sg1", "token"}, "SG").value();
    }

    base::Guarded<std::string> token_{"token"}, status_{"ok"};
    base::Guarded<Keys> posted_, heartbeats_;
    HttpServer service_{[this](const auto& request) { return answer(request); }};
};

TEST_F(ApiReporterTest, SessionsArriveInOrderEvenAtShutdown) {
    const auto reporter = start();
    Keys keys;
    for (int i = 0; i < 250; ++i) {
        keys.push_back("key " + std::to_string(i));
        reporter->send(session(keys.back()));
    }
    reporter->send(SessionClosed{session("last").session, 5, 1, 2, "pop_shutdown"});
    keys.push_back("last");
    reporter->shut_down();
    EXPECT_EQ(posted_.get(), keys);
    const json last = json::parse(service_.requests().back().body).at("events").back();
    EXPECT_EQ(last.at("reason"), "pop_shutdown");
    EXPECT_EQ(last.at("connection_id"), "7");
    EXPECT_EQ(last.at("client_addr"), "[2001:db8::1]:2");
    EXPECT_TRUE(last.at("controller_pubkey_hex").is_null());
}

TEST_F(ApiReporterTest, FailedReportIsPostedFiveTimes) {
    status_.set("error");
    const auto reporter = start();
    reporter->send(session("a"));
    EXPECT_EQ(posted(1).size(), 1u);
    reporter->shut_down();  // sends again without a pause
    EXPECT_THAT(posted_.get(), ElementsAre("a", "a", "a", "a", "a"));
}

TEST_F(ApiReporterTest, HeartbeatReportsTheRelaysHealth) {
    const auto reporter = start();
    Heartbeat heartbeat;
    heartbeat.version = "1";
    heartbeat.wire_mode = "legacy";
    heartbeat.bytes_in_total = ~std::uint64_t{0};
    heartbeat.bps_in = ~std::uint64_t{0};
    heartbeat.federation_peers = {{"HK", true}, {"CN", false}};
    reporter->send(std::move(heartbeat));
    reporter->shut_down();
    ASSERT_EQ(heartbeats_.get().size(), 1u);
    const std::string sent = heartbeats_.get().front();
    EXPECT_THAT(sent, ::testing::StartsWith(
                          R"({"version":"1","uptime_s":0,"wire_mode":"legacy","active_pairs":0,)"
                          R"("active_endpoints":0,"pending_attaches":0,"bytes_in_total":9223372036854775807,)"
                          R"("bytes_out_total":0,"bps_in_1m":9007199254740991,"bps_out_1m":0,"udp_pps_1m":0,)"
                          R"("federation_peers":[{"region":"HK","ok":true},{"region":"CN","ok":false}],)"
                          R"("drops_reporter":0,"tcp_candidate_exhausted":0,"load1":)"));
    EXPECT_EQ(service_.requests().front().headers.at("x-pop-id"), "sg1");
}

TEST_F(ApiReporterTest, RefusalReloadsTheTokenAndKeepsNewestReports) {
    testing::ScopedEnvironment environment;
    environment.set("QUILLOMAR_POP_AGENT_TOKEN", "new token");
    token_.set("new token");
    const auto reporter = start();
    for (int i = 0; i < 5000; ++i) reporter->send(session(std::to_string(i)));
    const auto all = posted_.wait_until(base::monotonic_now() + testing::kTimeout, [](const Keys& keys) {
        return !keys.empty() && keys.back() == "4999" ? std::optional(keys) : std::nullopt;
    });
    ASSERT_TRUE(all);
    EXPECT_GE(all->size(), 4096u);
    EXPECT_LT(all->size(), 4300u) << "4096 queued reports, and those already being sent";
}

}  // namespace
}  // namespace quillomar::pop
