#include <fmt/format.h>
#include <gmock/gmock.h>

#include "account_service.h"
#include "base/files.h"
#include "base/stored_file.h"
#include "client/connect/entry_selection.h"
#include "fixture.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "pop/federation/testing/region.h"
#include "simulated_internet.h"
#include "transport/identity.h"
#include "transport/persisted_selection.h"
#include "transport/relay_directory.h"
#include "unknown_controller.h"

namespace quillomar::e2e {
namespace {

using ::testing::AnyOf;
using ::testing::HasSubstr;
using Home = SimulatedInternet::Home;
using Nat = SimulatedInternet::Nat;

/// The relay of a region, on its own server. Runs after start().
class Relay {
 public:
    Relay(const SimulatedInternet& internet, const std::string& region, int number)
        : region_(region, number, *base::SocketAddress::parse(fmt::format("10.9.0.{}:21230", number))) {
        internet.attach(server_,
                        {fmt::format("192.88.99.{}/24", number), fmt::format("10.9.0.{}/24", number)});
        const Network::ScopedEntry visit(server_);
        trust_reader_.emplace(testing::KeyHolder(testing::AccountService::kSigner));
    }

    enum class PeerLink { Tunnel, Datagrams };  ///< connection to the other relays

    void start(const std::vector<const Relay*>& peers = {}, PeerLink link = PeerLink::Tunnel) {
        const std::string address =
            transport::builtin_directory().find_region(region_.name())->udp_addr_literal;
        std::vector<std::string> command = {RELAY_PROGRAM, "serve",        "0.0.0.0:21230",
                                            "--region",    region_.name(), "--advertise-relay",
                                            address};
        testing::ScopedEnvironment environment;
        if (peers.empty()) command.emplace_back("--allow-non-federation");
        for (const Relay* relay : peers) {
            const auto peer = relay->region_.as_peer();
            command.insert(command.end(), {"--federation-peer", peer.region + "=" + peer.address.text()});
            relay->region_.write_files(folder_);
        }
        region_.write_files(folder_);
        if (!peers.empty() && link == PeerLink::Tunnel) region_.set_environment(environment, folder_);
        trust_reader_->configure(environment);
        const auto key = std::string(RELAY_KEYS) + "/" + region_.name() + ".key";
        environment.set("QUILLOMAR_POP_ECHO_SECRET_HEX", base::read_text_file(key, 64).value());
        environment.set("QUILLOMAR_POP_RENDEZVOUS_COOKIE_KEY_HEX", std::string(64, '7'));
        environment.set("QUILLOMAR_POP_FEDERATION_SECRET_HEX", base::to_hex(region_.secret().view()));
        environment.set("QUILLOMAR_POP_WIRE_MODE", "v4-strict");
        environment.set("QUILLOMAR_ENABLE_TCP_RELAY", "1");
        environment.set("QUILLOMAR_POP_ADVERTISE_RELAY_TCP", address);
        const Network::ScopedEntry visit(server_);
        program_.emplace(command);
        EXPECT_TRUE(program_->line_with("NAT probe listening"));
    }
    void stop() { program_.reset(); }
    std::string transcript() const { return program_ ? program_->transcript() : ""; }
    const Network& server() const { return server_; }

 private:
    const testing::Region region_;
    const testing::TemporaryFolder folder_;
    const Network server_;
    std::optional<testing::TrustReaderService> trust_reader_;
    std::optional<Program> program_;
};

/// A host and a controller in different homes, which find each other only through relays.
class RendezvousTest : public ::testing::Test {
 protected:
    void SetUp() override {
        if (!Network::available()) GTEST_SKIP() << "needs root to create network namespaces";
        internet_.emplace();
        singapore_.emplace(*internet_, "SG", 1);
        environment_.set("HOME", home_.path());
        // Large video frames need so much processor time that the host answers late.
        environment_.set("QUILLOMAR_VIDEO_INITIAL_MAX_LONG_EDGE", "320");
    }
    void TearDown() override {
        if (!HasFailure()) return;
        if (host_) std::cerr << host_->transcript();
        if (singapore_) std::cerr << singapore_->transcript();
    }

    void start_host(const Home& home) {
        const Network::ScopedEntry visit(home.computer());
        host_key_ = transport::DeviceIdentity::load_or_generate(home_ / ".quillomar/host.key").value();
        account_.emplace();
        account_->add_user("owner@example.com", "correct horse");
        for (const auto& [name, value] : account_->add_host("owner@example.com", host_key_.public_key))
            environment_.set(name, value);
        account_->trust("owner@example.com", {testing::KeyHolder(1).key, testing::KeyHolder(2).key});
        host_.emplace(std::vector<std::string>{HOST_PROGRAM, "run", "0.0.0.0:21230", "--backend=mock"});
    }
    /// The host registers only in Hong Kong, while controllers send their requests to Singapore.
    void start_host_in_hong_kong(const Home& home) {
        environment_.set("QUILLOMAR_HOST_REGISTER_NEAREST_ONLY", "1");
        environment_.set("QUILLOMAR_HOST_POP_PIN", "HK");
        start_host(home);
        ASSERT_TRUE(transport::save_persisted_selection(client::default_state_path(),
                                                        {"SG", base::unix_time_ms() / 1000}));
    }
    std::unique_ptr<RemoteControl> connect_from(const Home& home, std::uint8_t key = 1) const {
        const Network::ScopedEntry visit(home.computer());
        return std::make_unique<RemoteControl>(host_key_.device_id, "--key=" + base::to_hex(Bytes(32, key)));
    }
    /// Like connect_from(), but retries until the host knows its account and the relays know the host.
    std::unique_ptr<RemoteControl> connect_in_time_from(const Home& home) const {
        std::unique_ptr<RemoteControl> controller;
        const auto connects = [&] {
            if (controller) std::this_thread::sleep_for(250ms);  // otherwise relays would limit the requests
            return (controller = connect_from(home))->connect_result == "ok";
        };
        EXPECT_TRUE(testing::eventually("a session", connects, 60s)) << controller->connect_result;
        return controller;
    }
    /// Returns the network path of the session, or the error if connecting has failed.
    static std::string path_of(std::unique_ptr<RemoteControl> controller) {
        if (controller->connect_result != "ok") return controller->connect_result;
        controller->finish();
        const std::string output = controller->transcript();
        const std::string name = "\"path\":\"";
        const std::size_t at = output.find(name) + name.size();
        return output.substr(at, output.find('"', at) - at);
    }
    /// Returns true if the host receives commands, and video frames arrive.
    static bool runs(RemoteControl& controller) {
        return controller.execute("codec vp8") == "ok" && controller.execute("codec vp9") == "ok";
    }

    std::optional<SimulatedInternet> internet_;
    std::optional<Relay> singapore_;
    testing::ScopedEnvironment environment_;
    const testing::TemporaryFolder home_;
    transport::DeviceIdentity host_key_;
    std::optional<testing::AccountService> account_;
    std::optional<Program> host_;
};

TEST_F(RendezvousTest, TwoHomesConnectDirectlyThroughTheirRouters) {
    const Home one(*internet_, 1), other(*internet_, 2), third(*internet_, 3);
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    singapore_->stop();
    EXPECT_TRUE(runs(*controller));
    singapore_->start();
    EXPECT_TRUE(runs(*controller));
    EXPECT_EQ(path_of(std::move(controller)), "direct");

    host_->kill();
    start_host(third);
    EXPECT_TRUE(testing::eventually("the host's new address", [&] {
        return singapore_->transcript().contains("host_endpoint=" + third.public_address());
    }));
    EXPECT_EQ(path_of(connect_in_time_from(other)), "direct") << "the relay knows the host's new address";
}

TEST_F(RendezvousTest, DirectPathMayLeadThroughAVpn) {
    const Home one(*internet_, 1), other(*internet_, 2);
    // Both VPNs have a smaller MTU, and their error messages are lost.
    for (const Home* home : {&one, &other}) home->block("ip length > 1400 ip frag-off & 0x4000 != 0");
    singapore_->start();
    start_host(one);
    EXPECT_EQ(path_of(connect_in_time_from(other)), "direct");
    environment_.set("QUILLOMAR_CONNECT_FORCE_RELAY", "1");
    other.block("tcp dport 21230");
    EXPECT_EQ(path_of(connect_from(other)), "relay") << "the relay's own datagrams may be fragmented, too";
}

TEST_F(RendezvousTest, RelayIsUsedIfRoutersBlockTheDirectPath) {
    const Home one(*internet_, 1), other(*internet_, 2, Nat::PortPerDestination);
    other.block("tcp dport 21230");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    EXPECT_TRUE(runs(*controller));
    singapore_->stop();
    singapore_->start();
    EXPECT_TRUE(runs(*controller)) << "the relay recognizes the session after its restart";
    EXPECT_EQ(path_of(std::move(controller)), "relay");
    EXPECT_TRUE(testing::takes_less_than(8s, [&] { EXPECT_EQ(path_of(connect_from(other)), "relay"); }))
        << "UDP is tried while TCP is silent";
}

TEST_F(RendezvousTest, SecondControllerAtTheRelayLearnsThatTheHostIsBusy) {
    const Home one(*internet_, 1), other(*internet_, 2, Nat::PortPerDestination),
        third(*internet_, 3, Nat::PortPerDestination);
    for (const Home* home : {&other, &third}) home->block("tcp dport 21230");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    EXPECT_THAT(connect_from(third, 2)->connect_result, HasSubstr("host busy"));
    EXPECT_TRUE(runs(*controller));
    EXPECT_EQ(path_of(std::move(controller)), "relay");
}

TEST_F(RendezvousTest, SessionUsesTcpIfUdpIsBlocked) {
    const Home one(*internet_, 1), other(*internet_, 2);
    other.block("iifname lan udp length > 600");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    EXPECT_TRUE(runs(*controller));
    singapore_->stop();
    EXPECT_FALSE(runs(*controller));
    singapore_->start();
    EXPECT_EQ(path_of(connect_in_time_from(other)), "relay_tcp");
}

TEST_F(RendezvousTest, ADownloadContinuesAfterTheRelayWasRestarted) {
    const Home one(*internet_, 1), other(*internet_, 2);
    other.block("iifname lan udp length > 600");  // a session over TCP ends with the relay
    const testing::TemporaryFolder shared, here;
    const Bytes content(20'000'000, 7);
    ASSERT_TRUE(base::store_file(shared / "large", content));
    environment_.set("QUILLOMAR_FILE_CONTROLLERS", testing::KeyHolder(1).hex());
    environment_.set("QUILLOMAR_FILE_ROOT", "shared=" + shared.path().string());
    singapore_->start();
    start_host(one);
    const auto partial_bytes = [&] {
        std::error_code missing;
        const std::uintmax_t bytes = std::filesystem::file_size(here / ".large.part", missing);
        return missing ? 0 : bytes;
    };
    const std::string fetch = "fetch large " + here.path().string();
    const auto interrupted = connect_in_time_from(other);
    interrupted->send_line(fetch);
    ASSERT_TRUE(testing::eventually("a part of the file", [&] { return partial_bytes() > 1'000'000; }));
    singapore_->stop();
    EXPECT_THAT(interrupted->answer(), HasSubstr("failed"));
    EXPECT_GT(partial_bytes(), 1'000'000U);

    singapore_->start();
    EXPECT_EQ(connect_in_time_from(other)->execute(fetch), "ok");
    EXPECT_EQ(base::read_file(here / "large", content.size()).value(), content);
}

TEST_F(RendezvousTest, RefusedControllerLearnsTheReasonThroughTheRelay) {
    const Home one(*internet_, 1), other(*internet_, 2), third(*internet_, 3);
    environment_.set("QUILLOMAR_CONNECT_FORCE_RELAY", "1");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    ASSERT_TRUE(runs(*controller));
    const Instant start = base::monotonic_now();
    EXPECT_THAT(connect_from(third, 2)->connect_result, HasSubstr("host busy"));
    EXPECT_THAT(path_of(std::move(controller)), HasSubstr("relay"))
        << "over TCP only if the relay already knew the host";
    EXPECT_THAT(connect_from(third, 3)->connect_result, HasSubstr("authorization denied"));
    EXPECT_LT(base::monotonic_now() - start, 10s) << "immediately, and without trying other paths";
}

TEST_F(RendezvousTest, UnknownSenderCantBlockReconnectingAfterACrash) {
    const Home one(*internet_, 1), other(*internet_, 2, Nat::PortPerDestination), third(*internet_, 3);
    other.block("tcp dport 21230");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    const auto attempts = base::Thread::start("connecting", [&](const std::stop_token& stop) {
        const Network::ScopedEntry visit(third.computer());
        UnknownController unknown_peer(host_key_.device_id, "192.88.99.1:21230", "0.0.0.0");
        unknown_peer.prove_address();
        for (; !stop.stop_requested(); std::this_thread::sleep_for(200ms)) {
            if (const auto hello = unknown_peer.hello()) unknown_peer.send(*hello);
        }
    });
    controller->kill();
    EXPECT_EQ(path_of(connect_from(other)), "relay");
}

TEST_F(RendezvousTest, HostOfAnotherRegionIsReachedThroughBothRelays) {
    const Home one(*internet_, 1), other(*internet_, 2);
    Relay hong_kong(*internet_, "HK", 2);
    singapore_->start({&hong_kong});
    hong_kong.start({&*singapore_});
    start_host_in_hong_kong(one);
    auto controller = connect_in_time_from(other);

    const std::string peer_address = "10.9.0.1/24 dev wan";  // connection to the other relay
    singapore_->server().ip("address delete " + peer_address);
    EXPECT_EQ(controller->execute("wait 4"), "ok");
    singapore_->server().ip("address add " + peer_address);
    EXPECT_TRUE(runs(*controller)) << "the host was away only briefly";

    hong_kong.stop();  // closes the tunnel permanently
    EXPECT_FALSE(runs(*controller));
    controller->finish();
    // The command at that moment may be the first one to notice it.
    EXPECT_THAT(controller->transcript(),
                AnyOf(HasSubstr("tcp stream closed"), HasSubstr("outbound arbiter stopped")));
    hong_kong.start({&*singapore_});
    EXPECT_EQ(path_of(connect_in_time_from(other)), "relay_tcp");
}

TEST_F(RendezvousTest, HostThatMovedFromAnotherRegionIsFound) {
    environment_.set("QUILLOMAR_CONNECT_RV2", "1");
    const Home one(*internet_, 1), other(*internet_, 2);
    Relay hong_kong(*internet_, "HK", 2);
    singapore_->start({&hong_kong});
    hong_kong.start({&*singapore_});
    start_host_in_hong_kong(one);
    EXPECT_EQ(path_of(connect_in_time_from(other)), "relay_tcp");

    host_.reset();
    environment_.set("QUILLOMAR_HOST_POP_PIN", "SG");
    start_host(one);
    EXPECT_EQ(path_of(connect_in_time_from(other)), "direct");
}

TEST_F(RendezvousTest, BusyHostOfAnotherRegionIsReportedWithoutATunnel) {
    const Home one(*internet_, 1), other(*internet_, 2), third(*internet_, 3);
    Relay hong_kong(*internet_, "HK", 2);
    singapore_->start({&hong_kong}, Relay::PeerLink::Datagrams);
    hong_kong.start({&*singapore_}, Relay::PeerLink::Datagrams);
    start_host_in_hong_kong(one);
    auto controller = connect_in_time_from(other);
    EXPECT_THAT(connect_from(third, 2)->connect_result, HasSubstr("host busy"));
    EXPECT_TRUE(runs(*controller));
    EXPECT_EQ(path_of(std::move(controller)), "relay");
}

TEST_F(RendezvousTest, RelayedSessionContinuesWhenItsHostMoves) {
    const Home one(*internet_, 1), other(*internet_, 2, Nat::PortPerDestination), third(*internet_, 3);
    other.block("tcp dport 21230");
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    third.take_computer_from(one);
    EXPECT_TRUE(runs(*controller) || runs(*controller));

    other.computer().ip("route delete default");  // the controller's own network is interrupted briefly, too
    EXPECT_EQ(controller->execute("move 10 10"), "ok");
    other.computer().ip("route add default via 192.168.2.1");
    EXPECT_TRUE(runs(*controller));
    EXPECT_EQ(path_of(std::move(controller)), "relay");
}

TEST_F(RendezvousTest, HostThatMovedDuringASessionIsFound) {
    const Home one(*internet_, 1), other(*internet_, 2), third(*internet_, 3);
    singapore_->start();
    start_host(one);
    auto controller = connect_in_time_from(other);
    third.take_computer_from(one);
    EXPECT_FALSE(runs(*controller) || runs(*controller));
    controller->finish();
    EXPECT_THAT(controller->transcript(), HasSubstr("DownlinkSilent"));
    EXPECT_EQ(path_of(connect_in_time_from(other)), "direct");
}

TEST_F(RendezvousTest, SessionEndsOnlyIfTheControllersOldAddressNoLongerWorks) {
    const Home one(*internet_, 1), other(*internet_, 2);
    singapore_->start();
    start_host(one);
    const auto use_address = [&](int number) {
        other.computer().ip(fmt::format("address add 192.168.2.{}/24 dev lan", number));
        other.computer().ip(fmt::format("route replace default via 192.168.2.1 src 192.168.2.{}", number));
    };
    const auto ends_soon = [&](RemoteControl& controller) {
        EXPECT_TRUE(testing::takes_less_than(5s, [&] { EXPECT_FALSE(runs(controller)); }));
        controller.finish();
        EXPECT_THAT(controller.transcript(), HasSubstr("address has changed"));
    };
    auto controller = connect_in_time_from(other);
    use_address(3);  // as after the user has plugged in a network cable
    controller->execute("wait 2");
    EXPECT_TRUE(runs(*controller));
    other.computer().ip("address flush dev lan");  // as after Wi-Fi was turned off
    use_address(3);
    ends_soon(*controller);

    other.block("iifname lan udp length > 600");
    controller = connect_in_time_from(other);
    other.block("ip saddr 192.168.2.3");  // as after a VPN was turned on: only the host's frames arrive
    use_address(4);
    ends_soon(*controller);
    EXPECT_THAT(controller->transcript(), HasSubstr("relay_tcp"));
}

}  // namespace
}  // namespace quillomar::e2e
