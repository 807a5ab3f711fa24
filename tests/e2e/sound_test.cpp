#include <cmath>

#include "client/connect/connect.h"
#include "fixture.h"
#include "platform/testing/sound_server.h"
#include "sound_latency.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

struct HostsSound {
    testing::SoundServer hosts_speakers;
};
class SoundTest : private HostsSound, public HostTest {};

std::unique_ptr<client::Session> connect(const std::string& host_id, const std::string& address) {
    client::ConnectParams request;
    request.host_id = host_id;
    request.direct_address = base::SocketAddress::parse(address);
    request.device_signing_key = crypto::Secret32(std::span<const std::uint8_t, 32>(Bytes(32, 1)));
    request.timeout = testing::kTimeout;
    auto session = client::connect_blocking_with_controller_custody(request).value();
    EXPECT_TRUE(session->start_data_plane(640, 480, {}));
    return session;
}

TEST_F(SoundTest, IsInSyncWithTheVideo) {
    Flash flash(*window);
    AudioRecorder at_host;
    testing::SoundServer own_speakers;
    AudioRecorder at_controller;
    const auto session = connect(host_id, address);
    EXPECT_LT(std::abs(spread_of(sound_lags(*session, flash, at_host, at_controller)).median), 100);
}

}  // namespace
}  // namespace quillomar::e2e
