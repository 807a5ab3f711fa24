#include "client/connect/nat_probe.h"

#include "client/testing/scripted_relay.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::client {
namespace {

using protocol::ClientNatType;
using testing::ScriptedRelay;

/// Returns an answer that reports this port.
ScriptedRelay::Answer reports(std::uint16_t port) {
    return [port](ByteView datagram, const base::SocketAddress& from) {
        const Bytes answer = protocol::build_stun_binding_response(datagram, {from.ip, port}).value();
        return std::vector{std::string(text_of(answer))};
    };
}

TEST(NatProbe, ComparesTheAddressesSeenByTwoPorts) {
    const base::UdpSocket socket = testing::loopback_socket();
    const ScriptedRelay first(reports(40000)), same(reports(40000)), other(reports(40001)),
        silent([](ByteView, const auto&) { return std::vector<std::string>(); });
    const auto type = [&](const ScriptedRelay& second) {
        const auto entry = second.entry();
        NatProbe probe(socket, first.address(), &entry);
        RelayClient relay_client(socket, first.address(), 5s);
        relay_client.add(
            [&](ByteView datagram, const auto& source) { return probe.handle_answer(datagram, source); });
        return probe.result(relay_client);
    };
    EXPECT_EQ(type(same), ClientNatType::Cone);
    EXPECT_EQ(type(other), ClientNatType::Symmetric);
    EXPECT_EQ(type(silent), ClientNatType::Unknown);
    EXPECT_EQ(type(same), ClientNatType::Cone) << "even if an old reply is still queued";
    EXPECT_EQ(type(first), ClientNatType::Unknown);
    EXPECT_EQ(first.received().size(), 4u) << "without a second address, no request is sent";
}

TEST(NatProbe, ChoosesARelayAddressOfTheSocketsFamily) {
    const base::UdpSocket socket = testing::loopback_socket();
    EXPECT_EQ(resolve_for(socket, "127.0.0.9:7")->text(), "127.0.0.9:7");
    EXPECT_EQ(resolve_for(socket, "[::1]:7").error(),
              "no address of the local socket's family resolved for [::1]:7");
}

}  // namespace
}  // namespace quillomar::client
