#include "host/desktop/desktop_audio_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>

#include "base/testing/eventually.h"
#include "host/desktop/desktop_backend.h"

namespace quillomar::host {
namespace {

/// Plays one sample per channel and then nothing. Tests can simulate that the sound server exits.
struct FakeSound : platform::SoundInputs {
    struct Capture : platform::SoundCapture {
        Capture(std::size_t channels, const std::atomic<bool>& server_gone)
            : next(channels, 0.5F), gone(server_gone) {}
        std::expected<platform::SoundSamples, CaptureError> read(Instant) override {
            if (gone) return fail(platform::capture_error::OsError{-1, "the sound server is gone"});
            if (next.empty()) return fail(platform::capture_error::OsError{-10002, "no sound came"});
            return std::exchange(next, {});
        }
        std::vector<float> next;
        const std::atomic<bool>& gone;
    };
    std::expected<std::vector<platform::SoundInput>, CaptureError> list() override { return inputs; }
    std::expected<std::unique_ptr<platform::SoundCapture>, CaptureError> capture_played(
        const platform::SoundFormat& format) override {
        std::lock_guard answer(answers);
        if (gone) return fail(platform::capture_error::OsError{-1, "Connection refused"});
        return std::make_unique<Capture>(format.channels, gone);
    }
    std::atomic<bool> gone = false;
    std::mutex answers;
    std::vector<platform::SoundInput> inputs = {{"a", "Studio Mic", true}, {"b", "Monitor", false}};
};

class DesktopSoundTest : public ::testing::Test {
 protected:
    std::string error(const AudioDeviceId& device, std::uint32_t rate, std::uint8_t channels) {
        const auto stream = backend.start_audio(device, {.sample_rate = rate, .channels = channels});
        return stream ? "none" : base::debug(stream.error());
    }

    std::shared_ptr<FakeSound> sound = std::make_shared<FakeSound>();
    DesktopBackend backend{{.screens = nullptr, .pointer = nullptr, .input = nullptr, .sound = sound}};
};

TEST_F(DesktopSoundTest, CapturesWhatTheComputerPlays) {
    const auto stream = backend.start_audio({}, {}).value();
    const AudioChunk chunk = stream->next_chunk().value();
    EXPECT_THAT(std::get<std::vector<float>>(chunk.samples), ::testing::ElementsAre(0.5F, 0.5F));
    EXPECT_EQ(std::pair(chunk.sample_rate, chunk.channels), std::pair(48'000u, std::uint8_t{2}));
    EXPECT_FALSE(stream->next_chunk());
}

TEST_F(DesktopSoundTest, ResumesWhenTheSoundServerRestarts) {
    const auto stream = backend.start_audio({}, {}).value();
    EXPECT_TRUE(stream->next_chunk());
    sound->gone = true;
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(platform::is_timeout(stream->next_chunk().error()));
    sound->gone = false;
    EXPECT_TRUE(stream->next_chunk());
}

TEST_F(DesktopSoundTest, StartsAsSoonAsASoundServerRuns) {
    sound->gone = true;
    const auto stream = backend.start_audio({}, {}).value();
    EXPECT_TRUE(platform::is_timeout(stream->next_chunk().error()));
    sound->gone = false;
    EXPECT_TRUE(stream->next_chunk());
}

TEST_F(DesktopSoundTest, HangingServerDoesntBlockCallers) {
    std::unique_lock hangs(sound->answers);
    EXPECT_TRUE(testing::takes_less_than(2s, [&] {
        const auto stream = backend.start_audio({}, {}).value();
        EXPECT_TRUE(platform::is_timeout(stream->next_chunk().error()));
    }));
    hangs.unlock();
}

TEST_F(DesktopSoundTest, NeverCapturesAMicrophone) {
    EXPECT_EQ(error({"a"}, 48'000, 2),
              "CapabilityUnsupported { what: \"only what the computer plays can be captured\" }");
}

TEST_F(DesktopSoundTest, SupportsTheFormatsOfTheSystem) {
    constexpr std::string_view kRates =
        "CapabilityUnsupported { what: \"ScreenCaptureKit supports 8000, 16000, 24000, and 48000 Hz\" }";
    EXPECT_EQ(error({}, 44'100, 2), kRates);
    EXPECT_EQ(error({}, 11'025, 6), kRates);
    EXPECT_EQ(error({}, 48'000, 6),
              "CapabilityUnsupported { what: \"ScreenCaptureKit supports mono or stereo audio capture\" }");
    EXPECT_EQ(error({}, 8'000, 1), "none");
    EXPECT_EQ(base::debug(DesktopBackend({}).start_audio({}, {}).error()),
              "PermissionDenied { resource: Audio }");
}

TEST_F(DesktopSoundTest, ListsDevicesAndMarksTheDefault) {
    const auto inputs = backend.list_audio_inputs().value();
    ASSERT_EQ(inputs.size(), 2u);
    EXPECT_EQ(inputs[0].name, "Studio Mic (default)");
    EXPECT_EQ(inputs[1].name, "Monitor");
    EXPECT_TRUE(DesktopBackend({}).list_audio_inputs()->empty());
}

}  // namespace
}  // namespace quillomar::host
