#include "client/connect/transport_decision.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"

namespace quillomar::client {
namespace {

using base::SocketAddress;
using protocol::RelayOffer;

const auto kHost = SocketAddress::parse("203.0.113.5:50000");
const auto kLan = SocketAddress::parse("192.168.1.20:21230");
const auto kRelayTcp = SocketAddress::parse("198.51.100.7:443");

TEST(TransportDecision, FindsTheDirectCandidate) {
    struct Case {
        const char* name;
        std::optional<SocketAddress> host, client, lan;
        bool force_relay, symmetric;
        std::optional<SocketAddress> candidate;
    };
    const auto same = SocketAddress::parse("203.0.113.5:40000");
    const auto other = SocketAddress::parse("198.51.100.1:50000");
    const auto other_family = SocketAddress::parse("[2001:db8::1]:50000");
    const Case cases[] = {
        {"behind the same address", kHost, same, kLan, false, false, kLan},
        {"the same, LAN address unknown", kHost, same, std::nullopt, false, false, kHost},
        {"elsewhere", kHost, other, kLan, false, false, kHost},
        {"other family", kHost, other_family, kLan, false, false, kHost},
        {"client unknown", kHost, std::nullopt, kLan, false, false, kHost},
        {"host unknown", std::nullopt, same, kLan, false, false, std::nullopt},
        {"symmetric", kHost, same, kLan, false, true, std::nullopt},
        {"relay forced", kHost, same, kLan, true, false, std::nullopt},
    };
    for (const Case& test : cases) {
        RelayOffer offer;
        offer.host_addr = test.host;
        offer.client_addr = test.client;
        offer.lan_addr = test.lan;
        offer.force_relay = test.force_relay;
        EXPECT_EQ(direct_candidate(offer, test.symmetric), test.candidate) << test.name;
    }
}

TEST(TransportDecision, DirectoryDeterminesTheTcpRelay) {
    const auto listed = SocketAddress::parse("198.51.100.8:8443");
    struct Case {
        std::vector<std::string> capabilities;
        std::optional<std::string> literal;
        bool offered;
        std::optional<SocketAddress> address;
        bool tcp_relay;
    };
    const Case cases[] = {
        {{"udp_relay", "tcp_relay"}, "198.51.100.8:8443", true, listed, true},
        {{"tcp_relay"}, "198.51.100.8:8443", false, kRelayTcp, false},
        {{"TCP_RELAY", " tcp_relay"}, "198.51.100.8:8443", true, std::nullopt, false},
        {{"tcp_relay"}, std::nullopt, true, std::nullopt, false},
        {{"tcp_relay"}, "198.51.100.8", true, std::nullopt, false},
    };
    for (const Case& test : cases) {
        RelayOffer offer;
        offer.relay_tcp_addr = kRelayTcp;
        offer.tcp_relay = test.offered;
        protocol::PopEndpoint pop;
        pop.capabilities = test.capabilities;
        pop.secondary_addr_literal = test.literal;
        const RelayOffer before = offer;
        apply_directory_transport_caps(offer, nullptr);
        EXPECT_EQ(offer, before);
        apply_directory_transport_caps(offer, &pop);
        EXPECT_EQ(offer.relay_tcp_addr, test.address) << base::debug(test.capabilities);
        EXPECT_EQ(offer.tcp_relay, test.tcp_relay) << base::debug(test.capabilities);
    }
}

TEST(TransportDecision, UserCanForceTheRelay) {
    testing::ScopedEnvironment environment;
    auto forced_by = [&](const std::optional<std::string>& value) {
        environment.set("QUILLOMAR_CONNECT_FORCE_RELAY", value);
        return force_relay_enabled();
    };
    for (const char* yes : {"1", "On", "YES", "true"}) EXPECT_TRUE(forced_by(yes)) << yes;
    for (const char* no : {"", "0", "2", "y", " 1", "enabled"}) EXPECT_FALSE(forced_by(no)) << no;
    EXPECT_FALSE(forced_by(std::nullopt));
}

}  // namespace
}  // namespace quillomar::client
