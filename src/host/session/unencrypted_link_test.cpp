#include "host/session/unencrypted_link.h"

#include <gtest/gtest.h>

#include "base/testing/loopback.h"
#include "crypto/identifiers.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;

TEST(UnencryptedLink, FindsAClientAuthAfterALimitedNumberOfOtherFrames) {
    const auto key = crypto::default_suite().ed25519_public_from_secret({});
    const auto hello =
        protocol::parse_client_hello_v3(protocol::build_client_hello_v3({}, {}, Bytes(64), {}).value());
    const auto handshake =
        transport::HostHandshake::answer(hello.value(), 9, {crypto::derive_device_id_hex(key), {}, {}, key});
    ASSERT_TRUE(handshake);

    HostSocket listener(std::make_shared<base::UdpSocket>(testing::loopback_socket()),
                        std::make_shared<RouterInbox>(1000));
    const auto peer = base::SocketAddress::parse("192.0.2.1:5000").value();
    const auto unknown_peer = base::SocketAddress::parse("192.0.2.1:5001").value();
    const UnencryptedLink link{listener, peer, 9};
    ClientHelloGate gate(base::monotonic_now());
    const auto arrives = [&](PayloadType type, const base::SocketAddress& source, int times = 1) {
        Frame frame;
        frame.payload_type = type;
        for (; times > 0; --times) listener.inbox()->try_send({frame, source});
    };

    int forged = 3;
    const auto check = [&](const Frame&) -> Outcome<std::string> {
        if (forged-- > 0) return fail(std::string("forged"));
        return {};
    };
    arrives(PayloadType::HsClientAuth, unknown_peer, 300);
    arrives(PayloadType::ControlPing, peer, 252);
    arrives(PayloadType::HsClientAuth, peer, 4);
    const auto found = link.await_client_auth(*handshake, hello->message, gate, check);
    ASSERT_TRUE(found) << found.error();
    EXPECT_EQ(found->payload_type, PayloadType::HsClientAuth);

    arrives(PayloadType::ControlPing, peer, 256);
    const auto given_up = link.await_client_auth(*handshake, hello->message, gate, check);
    ASSERT_FALSE(given_up);
    EXPECT_EQ(given_up.error(),
              "expected HsClientAuth, skipped 256 stale/interleaved frame(s), last got ControlPing");
}

}  // namespace
}  // namespace quillomar::host
