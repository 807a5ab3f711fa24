/*
 * Drives a player with a fake output and a simulated clock, so no test needs a sound device or
 * real waiting. pass() moves the clock in steps of 100 ms and maintains the output at each step,
 * while receive() on the fake output takes the part of the device that asks for samples. Each test
 * has its own lifecycle instead of the shared instance, so the foreground state doesn't leak
 * between tests.
 */
#include "client/audio/audio_player.h"

#include <gmock/gmock.h>

#include <cmath>

#include "platform/testing/fake_sound_output.h"

namespace quillomar::client {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct Player : ::testing::Test {
    testing::FakeSoundOutput output;
    AudioLifecycle lifecycle;
    std::atomic<bool> muted = false;
    AudioDiagnostics diagnostics;
    // Optional, so that a test can destroy the player early and check what remains. It is declared
    // after the objects it refers to, and so is destroyed before them.
    std::optional<AudioPlayer> player{std::in_place,
                                      AudioPlayer::Setup{output, lifecycle, muted, diagnostics},
                                      codec::OpusDecoder::create().value()};
    Instant now{1h};

    std::uint64_t count(AudioCount what) const { return diagnostics.total(what); }
    AudioStatus status() const { return diagnostics.snapshot(); }
    /// Simulates the playback thread for this time. Returns the seconds at which it tried to open an output.
    std::vector<int> pass(Duration time) {
        std::vector<int> attempts;
        const Instant start = now;
        for (; now < start + time; now += 100ms) {
            const std::uint64_t before = count(AudioCount::OpenAttempts);
            player->maintain_output(now);
            if (count(AudioCount::OpenAttempts) != before) {
                // The division rounds down to whole seconds.
                attempts.push_back(static_cast<int>((now - start) / 1s));
            }
        }
        return attempts;
    }
};

TEST_F(Player, RetriesWhenThereIsNoOutput) {
    output.error = {"no default output device"};
    EXPECT_THAT(pass(24s), ElementsAre(0, 1, 3, 7, 15, 23));
    EXPECT_EQ(status().state, AudioState::Disabled);
    EXPECT_EQ(status().text, "output device: no default output device (attempt 6, retry in 8s)");
    output.error.reset();
    // The sixth attempt, at 23 s, set the next one for 31 s. This pass starts at 24 s, so the
    // attempt comes after 7 s, although the device is back earlier.
    EXPECT_THAT(pass(8s), ElementsAre(7));
    EXPECT_EQ(status().state, AudioState::Playing);
    EXPECT_EQ(status().output, "48000Hz x2 F32");
}

TEST_F(Player, ReplacesAnOutputThatStops) {
    // One callback per step for 5 s, so the output never looks stalled.
    for (int i = 0; i < 50; ++i) {
        pass(100ms);
        output.receive(1);
    }
    EXPECT_EQ(count(AudioCount::OpenAttempts), 1u);
    // The error changes only the text and the counter; the reopening below results from the
    // missing callbacks.
    output.fail("gone");
    EXPECT_EQ(status().text, "stream error: gone");
    // Without callbacks, the output is closed after 2 s and opened again on the next pass, 100 ms
    // later.
    pass(3s);
    EXPECT_EQ(count(AudioCount::Reopens), 1u);
    output.error = {"away"};
    // The second output gets no callbacks either and is closed. Opening then fails, and because an
    // output has worked before, the state is Interrupted rather than Disabled.
    pass(3s);
    EXPECT_EQ(status().state, AudioState::Interrupted);
}

TEST_F(Player, IsSilentInTheBackground) {
    pass(100ms);
    // The output still holds its ticket here. The next pass closes it, which completes the
    // deactivation.
    EXPECT_EQ(lifecycle.report(false, 1, 9), "audio session deactivation deferred until 1 output(s) close");
    pass(1s);
    EXPECT_EQ(status().state, AudioState::Paused);
    EXPECT_EQ(status().text, "app in background; audio session deactivated");
    EXPECT_EQ(lifecycle.report(true, 1, 9), "stale transition #1 ignored (#1 applied)");
    // Reporter 8 is new, so the last number drops to 0, but 0 isn't greater than that. The app
    // remains in the background.
    EXPECT_EQ(lifecycle.report(true, 0, 8), "stale transition #0 ignored (#0 applied)");
    EXPECT_THAT(pass(1s), ElementsAre());
    EXPECT_EQ(lifecycle.report(true, 1, 8), "");
    EXPECT_THAT(pass(1s), ElementsAre(0));
    // Returns the ticket, so the following background report can deactivate the session at once.
    player.reset();
    EXPECT_EQ(status().text, "session closed");
    EXPECT_EQ(lifecycle.report(false, 2, 8), "audio session deactivated");
    EXPECT_EQ(lifecycle.report(false, 3, 8), "audio session not active");
}

TEST_F(Player, PlaysWhatItCanDecode) {
    std::vector<float> tone(codec::kAudioFrameSamples);
    for (std::size_t i = 0; i < tone.size(); ++i) tone[i] = std::sin(static_cast<float>(i) / 10);
    auto encoder = codec::OpusEncoder::create(64'000).value();
    pass(100ms);
    ::testing::internal::CaptureStderr();
    std::uint64_t sequence = 0;
    const auto play = [&](Bytes opus, Instant at) {
        player->play(protocol::AudioOpusPacket::captured(++sequence, 0, std::move(opus)), at);
    };
    // The first failure is logged, and the other 29 fall within its five seconds. The empty packet
    // comes exactly 5 s later, which is enough for a new line that reports them.
    for (int i = 0; i < 30; ++i) play(Bytes(1501), now);
    play({}, now + 5s);
    EXPECT_THAT(::testing::internal::GetCapturedStderr(),
                HasSubstr("EmptyFrame (29 similar lines suppressed)"));
    EXPECT_EQ(count(AudioCount::DecodeErrors), 31u);

    for (int i = 0; i < 10; ++i) play(encoder.encode(tone).value(), now);
    const std::vector<float> received = output.receive(5 * codec::kAudioFrameSamples);
    EXPECT_GT(std::ranges::max(received), 0.5F);
    EXPECT_EQ(count(AudioCount::PacketsDecoded), 10u);
}

TEST_F(Player, ConcealsLostPackets) {
    auto encoder = codec::OpusEncoder::create(64'000).value();
    const auto play = [&](std::uint64_t sequence) {
        const std::vector<float> silence(codec::kAudioFrameSamples);
        player->play(protocol::AudioOpusPacket::captured(sequence, 0, encoder.encode(silence).value()), now);
    };
    const auto played = [&] { return count(AudioCount::FramesPlayed) / codec::kAudioFrameSamples; };
    pass(100ms);
    // The first number is taken as it is, so packets 1 to 6 don't count as lost.
    play(7);
    play(8);
    output.receive(codec::kAudioFrameSamples);
    // Packets 9 and 10 are concealed, which adds three frames to the one still queued. The four
    // frames requested next empty the buffer exactly, without an underrun.
    play(11);
    output.receive(4 * codec::kAudioFrameSamples);
    EXPECT_EQ(played(), 5U);
    EXPECT_EQ(count(AudioCount::Underruns), 0U);

    // Packet 12 is expected, so 10 is two behind and is dropped. Packet 100 then leaves a gap of
    // 88, far above the limit of 3, so it adds only its own frame.
    play(10);  // too late
    play(100);
    output.receive(codec::kAudioFrameSamples);
    EXPECT_EQ(played(), 6U);
    output.receive(codec::kAudioFrameSamples);
    EXPECT_EQ(played(), 6U) << "long gaps aren't concealed";
}

}  // namespace
}  // namespace quillomar::client
