#include "client/audio/sample_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <utility>

namespace quillomar::client {
namespace {

constexpr std::uint32_t kRate = 48'000;
constexpr std::size_t kPacket = kRate / 50;

struct Sound : ::testing::Test {
    SampleBuffer sample_buffer{kRate / 2};
    AudioDiagnostics diagnostics;
    std::atomic<bool> muted = false;
    Renderer renderer{sample_buffer, diagnostics, muted, kRate, 2};
    float next = 0;

    static constexpr float kToneStep = 2 * std::numbers::pi_v<float> * 440 / kRate;  ///< the steepest step

    void tone_arrives(std::size_t count) {
        std::vector<float> samples(count);
        for (float& sample : samples) sample = std::sin(kToneStep * next++);
        sample_buffer.write(samples);
    }
    /// Writes one packet, whose samples continue counting upwards.
    std::size_t arrive() {
        std::vector<float> samples(kPacket);
        std::iota(samples.begin(), samples.end(), next + 1);
        next += kPacket;
        return sample_buffer.write(samples);
    }
    /// Plays 20 ms. Returns the left channel after checking that the right one is identical.
    std::vector<float> play_packet() {
        std::vector<float> buffer(2 * kPacket, 7), left;
        renderer.render(buffer);
        for (std::size_t i = 0; i < buffer.size(); i += 2) {
            EXPECT_EQ(buffer[i], buffer[i + 1]);
            left.push_back(buffer[i]);
        }
        return left;
    }
    /// Returns the first sample of the next 20 ms; 0 means silence.
    float play() { return play_packet().front(); }
    /// Returns how many packets must arrive before the first sound.
    int packets_before_sound() {
        for (int packets = 1;; ++packets) {
            arrive();
            if (play() > 0) return packets;
        }
    }
    std::uint64_t underruns() const { return diagnostics.total(AudioCount::Underruns); }
};

TEST_F(Sound, BufferStartsSmallAndGrowsAfterUnderruns) {
    std::vector<int> packets;
    for (int i = 0; i < 4; ++i) {
        packets.push_back(packets_before_sound());
        while (underruns() == static_cast<std::uint64_t>(i)) play();
    }
    EXPECT_EQ(packets, (std::vector{2, 4, 8, 13})) << "the buffer is limited to 250 ms";
}

TEST_F(Sound, SilentUnderrunsDontIncreaseTheDelay) {
    for (std::uint64_t pauses = 1; pauses <= 3; ++pauses) {
        EXPECT_EQ(packets_before_sound(), 2);
        sample_buffer.write(std::vector<float>(kPacket));
        while (underruns() < pauses) play();
    }
}

TEST_F(Sound, ExcessBufferIsRemovedInaudibly) {
    packets_before_sound();
    while (underruns() == 0) play();
    next = 0;
    while (play_packet()[1] == 0) tone_arrives(kPacket);
    EXPECT_GE(sample_buffer.queued(), 3 * kPacket);

    float before = 0, largest_step = 0;
    for (int i = 0; i < 50 * 2; ++i) {
        tone_arrives(kPacket);
        for (const float sample : play_packet()) {
            if (i > 0) largest_step = std::max(largest_step, std::abs(sample - before));
            before = sample;
        }
    }
    EXPECT_LT(sample_buffer.queued(), kPacket);
    EXPECT_LT(largest_step, 1.05F * kToneStep);
    EXPECT_EQ(underruns(), 1U);
}

TEST_F(Sound, ContinuesIfThisClockIsFasterThanTheHosts) {
    constexpr std::size_t kMissing = 5;  // samples per packet
    tone_arrives(2 * kPacket);
    float before = 0, largest_step = 0;
    for (int i = 0; i < 50 * 10; ++i) {
        for (const float sample : play_packet()) {
            largest_step = std::max(largest_step, std::abs(sample - std::exchange(before, sample)));
        }
        tone_arrives(kPacket - kMissing);
    }
    EXPECT_EQ(underruns(), 0U);
    EXPECT_LT(largest_step, 1.05F * kToneStep);
}

TEST_F(Sound, CatchesUpWithVideoAfterAStall) {
    packets_before_sound();
    for (int i = 0; i < 50; ++i) {
        arrive();
        play();
    }
    for (int i = 0; i < 15; ++i) arrive();
    EXPECT_GT(sample_buffer.queued(), kRate / 4);
    float before = play();
    int skips = 0;
    for (int i = 0; i < 50 * 2; ++i) {
        arrive();
        const float now = play();
        if (now != before + kPacket) ++skips;
        before = now;
    }
    EXPECT_LE(sample_buffer.queued(), kRate / 25);
    EXPECT_EQ(skips, 1);
    EXPECT_EQ(underruns(), 0u);
}

TEST_F(Sound, MutedAudioIsntPlayedLater) {
    packets_before_sound();
    muted = true;
    for (int i = 0; i < 10; ++i) arrive();
    EXPECT_EQ(play(), 0);
    EXPECT_EQ(sample_buffer.queued(), 0u);
    muted = false;
    const float silent_until = next;
    packets_before_sound();
    EXPECT_EQ(play(), silent_until + 1 + kPacket);

    set_muted(true);
    EXPECT_EQ(play(), 0);
    set_muted(false);
}

TEST_F(Sound, NewestSamplesAreDroppedWhenFull) {
    std::size_t taken = 0;
    for (int i = 0; i < 40; ++i) taken += arrive();
    EXPECT_EQ(taken, kRate / 2);
    EXPECT_EQ(play(), kRate / 2 - kRate / 25 + 1) << "the newest samples are dropped";
}

}  // namespace
}  // namespace quillomar::client
