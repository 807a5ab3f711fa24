#include <cmath>
#include <future>

#include "client/connect/connect.h"
#include "fixture.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/sound_output.h"
#include "platform/testing/sound_server.h"
#include "viewer.h"

namespace quillomar::e2e {
namespace {

struct HostsSound {
    testing::SoundServer hosts_speakers;
};
class SoundTest : private HostsSound, public HostTest {};

/// A program on the host that beeps and flashes at the same time.
class Flash {
 public:
    explicit Flash(testing::TestWindow& window)
        : window_(window),
          sound_(platform::own_sound_output()
                     ->play(48'000, 1,
                            {.render = [this](std::span<float> buffer) { beep(buffer); }, .failed = {}})
                     .value()) {}

    void turn(bool on) {
        on_ = on;
        window_.fill(0, 0, 640, 480, on ? 0xFFFFFF : 0);
        XFlush(window_.display());
    }

 private:
    void beep(std::span<float> buffer) {
        for (float& sample : buffer) sample = on_ ? 0.5F * std::sin(phase_ += 0.0576F) : 0;  // 440 Hz
    }

    testing::TestWindow& window_;
    std::atomic<bool> on_ = false;
    float phase_ = 0;
    std::unique_ptr<platform::PlayingSound> sound_;
};

/// What the loudspeakers of PULSE_SERVER play.
class Ear {
 public:
    Instant hears(bool beep) {
        while (true) {
            const auto chunk = capture_->read(base::monotonic_now() + 5s).value();
            const auto& samples = std::get<std::vector<float>>(chunk);
            if (!samples.empty() && (std::ranges::max(samples) > 0.2F) == beep) return base::monotonic_now();
        }
    }

 private:
    std::unique_ptr<platform::SoundCapture> capture_ = platform::PulseInputs().capture_played({}).value();
};

std::unique_ptr<client::Session> connect(const std::string& host_id, const std::string& address) {
    client::ConnectParams request;
    request.host_id = host_id;
    request.direct_address = base::SocketAddress::parse(address);
    request.device_signing_key = crypto::Secret32(std::span<const std::uint8_t, 32>(Bytes(32, 1)));
    request.timeout = 5s;
    auto session = client::connect_blocking_with_controller_custody(request).value();
    EXPECT_TRUE(session->start_data_plane(640, 480, {}));
    return session;
}

double milliseconds(Duration duration) { return std::chrono::duration<double, std::milli>(duration).count(); }

TEST_F(SoundTest, IsInStepWithThePicture) {
    Flash flash(*window);
    Ear at_host;
    testing::SoundServer own_speakers;
    Ear at_controller;
    const auto session = connect(host_id, address);
    base::Guarded<bool> bright;
    const Viewer viewer(*session, [&](const client::VideoFrame& frame) {
        bright.set(frame.picture.bgra->at(4 * (100 * 640 + 100)) > 128);
    });

    std::vector<double> lags;
    for (int i = 0; i < 8; ++i) {
        const bool on = i % 2 == 0;
        const Instant start = base::monotonic_now();
        flash.turn(on);
        auto seen = std::async(std::launch::async, [&] {
            EXPECT_TRUE(bright.wait_until(start + 5s, [&](bool now) { return now == on; }));
            return base::monotonic_now();
        });
        const Instant played = at_host.hears(on);
        const Instant heard = at_controller.hears(on);
        lags.push_back(milliseconds((heard - played) - (seen.get() - start)));
    }
    EXPECT_LT(std::abs(spread_of(lags).median), 100);
}

}  // namespace
}  // namespace quillomar::e2e
