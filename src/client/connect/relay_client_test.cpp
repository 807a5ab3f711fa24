#include "client/connect/relay_client.h"

#include <gtest/gtest.h>

#include "base/testing/loopback.h"

namespace quillomar::client {
namespace {

/// A relay that sends another datagram as soon as the controller has read the previous one, for up to 30
/// seconds.
class FloodingRelayTest : public ::testing::Test {
 protected:
    FloodingRelayTest() {
        relay_client_.add([this](ByteView datagram, const base::SocketAddress&) {
            if (base::monotonic_now() < start_ + 30s) send(datagram);
            return true;
        });
        send(bytes_of("probe answer"));
    }
    void send(ByteView datagram) const {
        EXPECT_TRUE(relay_.send_to(datagram, controller_.local_address().value()));
    }
    Duration elapsed() const { return base::monotonic_now() - start_; }

    const Instant start_ = base::monotonic_now();
    const base::UdpSocket relay_ = testing::loopback_socket(), controller_ = testing::loopback_socket();
    RelayClient relay_client_{controller_, relay_.local_address().value(), 200ms};
};

TEST_F(FloodingRelayTest, DoesntDelayARequestBeyondItsTimeout) {
    EXPECT_FALSE(relay_client_.ask(bytes_of("request"), {"reply", "reply", 100ms}, nullptr));
    EXPECT_LT(elapsed(), 20s);
}

TEST_F(FloodingRelayTest, DoesntDelayListenersBeyondTheirDeadline) {
    relay_client_.dispatch_until(start_ + 200ms, [] { return false; });
    EXPECT_LT(elapsed(), 20s);
}

}  // namespace
}  // namespace quillomar::client
