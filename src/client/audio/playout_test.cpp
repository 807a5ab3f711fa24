#include "client/audio/playout.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

namespace quillomar::client {
namespace {

constexpr std::uint32_t kRate = 48'000;
constexpr std::size_t kPacket = kRate / 50;

struct Sound : ::testing::Test {
    Playout playout{kRate / 2};
    AudioDiagnostics diagnostics;
    std::atomic<bool> muted = false;
    Renderer renderer{playout, diagnostics, muted, kRate, 2};
    float next = 0;

    /// One packet, whose samples count on.
    std::size_t arrive() {
        std::vector<float> samples(kPacket);
        std::iota(samples.begin(), samples.end(), next + 1);
        next += kPacket;
        return playout.write(samples);
    }
    /// The first sample of the next 20 ms that are heard; 0 is silence.
    float hear() {
        std::vector<float> buffer(2 * kPacket, 7);
        renderer.render(buffer);
        for (std::size_t i = 0; i < buffer.size(); i += 2) EXPECT_EQ(buffer[i], buffer[i + 1]);
        return buffer[0];
    }
    /// How many packets must come before something is heard.
    int packets_before_sound() {
        for (int packets = 1;; ++packets) {
            arrive();
            if (hear() > 0) return packets;
        }
    }
    std::uint64_t underruns() const { return diagnostics.total(AudioCount::Underruns); }
};

TEST_F(Sound, BeginsWithASmallReserveThatGrowsWhenItRunsOut) {
    std::vector<int> packets;
    for (int i = 0; i < 4; ++i) {
        packets.push_back(packets_before_sound());
        while (underruns() == static_cast<std::uint64_t>(i)) hear();
    }
    EXPECT_EQ(packets, (std::vector{2, 4, 8, 13})) << "a quarter of a second is enough";
}

TEST_F(Sound, ComesBackToThePictureAfterAStall) {
    packets_before_sound();
    for (int i = 0; i < 15; ++i) arrive();
    EXPECT_GT(playout.queued(), kRate / 4);
    float before = hear();
    int skips = 0;
    for (int i = 0; i < 50 * 2; ++i) {
        arrive();
        const float now = hear();
        if (now != before + kPacket) ++skips;
        before = now;
    }
    EXPECT_LE(playout.queued(), kRate / 25);
    EXPECT_EQ(skips, 1);
    EXPECT_EQ(underruns(), 0u);
}

TEST_F(Sound, ThatIsMutedIsNotHeardLater) {
    packets_before_sound();
    muted = true;
    for (int i = 0; i < 10; ++i) arrive();
    EXPECT_EQ(hear(), 0);
    EXPECT_EQ(playout.queued(), 0u);
    muted = false;
    const float silent_until = next;
    packets_before_sound();
    EXPECT_EQ(hear(), silent_until + 1 + kPacket);

    set_muted(true);
    EXPECT_EQ(hear(), 0);
    set_muted(false);
}

TEST_F(Sound, ThatFindsNoRoomIsLost) {
    std::size_t taken = 0;
    for (int i = 0; i < 40; ++i) taken += arrive();
    EXPECT_EQ(taken, kRate / 2);
    EXPECT_EQ(hear(), 1) << "the newest is what goes";
}

}  // namespace
}  // namespace quillomar::client
