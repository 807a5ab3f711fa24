#include "pop/server/nat_probe.h"

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "protocol/relay/relay_probe.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::pop {
namespace {

TEST(NatProbe, ResponderLimitsEachSource) {
    base::UdpSocket server = testing::loopback_socket(), client = testing::loopback_socket();
    const auto address = *server.local_address();
    const auto responder = start_probe_responder(std::move(server));
    ASSERT_TRUE(responder);
    for (int i = 0; i < 21; ++i) ASSERT_TRUE(client.send_to({&protocol::kRelayProbe, 1}, address));
    const Bytes stun = protocol::build_stun_binding_request({});
    ASSERT_TRUE(client.send_to(stun, address));

    Bytes buffer(100);
    for (int i = 0; i < 20; ++i) {
        const auto answer = client.receive_from(buffer, base::monotonic_now() + testing::kTimeout);
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->size, 1u);
        EXPECT_EQ(buffer[0], protocol::kRelayProbeAnswer);
    }
    EXPECT_FALSE(client.receive_from(buffer, base::monotonic_now() + 20ms))
        << "the source has reached its limit";
}

}  // namespace
}  // namespace quillomar::pop
