#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <future>

#include "base/testing/eventually.h"
#include "base/testing/scoped_descriptor_exhaustion.h"
#include "platform/linux/pulse_connection.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/sound_output.h"
#include "platform/testing/sound_server.h"

namespace quillomar::platform {
namespace {

using testing::SoundServer;

/// Plays a constant value on all channels.
std::unique_ptr<PlayingSound> play_steady(float value,
                                          std::move_only_function<void(std::string)> failed = {}) {
    auto sound = own_sound_output()->play(
        48000, 2,
        {.render = [value](std::span<float> buffer) { std::ranges::fill(buffer, value); },
         .failed = std::move(failed)});
    EXPECT_TRUE(sound) << sound.error().detail;
    return sound ? *std::move(sound) : nullptr;
}

void make_default(const char* sink) {
    auto server = PulseConnection::open();
    ASSERT_TRUE(server);
    ASSERT_TRUE(server->finish(pa_context_set_default_sink(server->context(), sink, nullptr, nullptr)));
}

/// Returns true if the loudest captured sample reaches `value` in time.
template <typename Sample>
bool hears(SoundCapture& capture, Sample value) {
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    while (base::monotonic_now() < deadline) {
        const auto received = capture.read(deadline);
        if (!received) return false;
        const auto& samples = std::get<std::vector<Sample>>(*received);
        if (samples.size() % 2 != 0) return false;
        if (!samples.empty() && std::abs(*std::ranges::max_element(samples) - value) <= value / 100)
            return true;
    }
    return false;
}

TEST(Sound, CapturesWhatIsPlayed) {
    SoundServer server;
    const auto sound = play_steady(0.25f);

    const auto floats = PulseInputs().capture_played({.samples = AudioSampleFormat::F32});
    ASSERT_TRUE(floats);
    EXPECT_TRUE(hears(**floats, 0.25f));

    const auto integers =
        PulseInputs().capture_played({.sample_rate = 16000, .samples = AudioSampleFormat::I16});
    ASSERT_TRUE(integers);
    EXPECT_TRUE(hears(**integers, std::int16_t{8192}));
}

TEST(Sound, CaptureFollowsTheDefaultOutput) {
    SoundServer server;
    const auto capture = PulseInputs().capture_played({});
    ASSERT_TRUE(capture);
    make_default("second");
    const auto sound = play_steady(0.5f);
    EXPECT_TRUE(hears(**capture, 0.5f));
}

TEST(Sound, ListsInputsAndTheDefaultOutput) {
    SoundServer server;
    const auto inputs = PulseInputs().list();
    ASSERT_TRUE(inputs);
    std::vector<std::string> ids;
    for (const SoundInput& input : *inputs) ids.push_back(input.id);
    EXPECT_THAT(ids, ::testing::UnorderedElementsAre("first.monitor", "second.monitor"));
    EXPECT_EQ(std::ranges::count(*inputs, true, &SoundInput::is_default), 1);

    make_default("second");
    const auto device = own_sound_output()->default_device();
    ASSERT_TRUE(device);
    EXPECT_EQ(device->sample_rate, 44100u);
    EXPECT_EQ(device->channels, 2);
    EXPECT_EQ(device->sample_format, "I16");
}

TEST(Sound, LosingTheServerIsAnError) {
    SoundServer server;
    const auto capture = PulseInputs().capture_played({});
    ASSERT_TRUE(capture);
    std::promise<void> failed;
    const auto sound = play_steady(0.5f, [&](const std::string&) { failed.set_value(); });
    server.end();

    EXPECT_EQ(failed.get_future().wait_for(testing::kTimeout), std::future_status::ready);
    const Instant deadline = base::monotonic_now() + testing::kTimeout;
    std::expected<SoundSamples, CaptureError> received;
    while (received && base::monotonic_now() < deadline) received = (*capture)->read(deadline);
    EXPECT_EQ(received.error(), CaptureError(capture_error::OsError{-1, "the sound server is gone"}));

    EXPECT_FALSE(PulseInputs().list());
    EXPECT_FALSE(PulseInputs().capture_played({}));
    EXPECT_FALSE(own_sound_output()->default_device());
    EXPECT_FALSE(own_sound_output()->play(48000, 2, {}));
}

TEST(Sound, ProcessWithoutFreeDescriptorsContinuesWithoutAudio) {
    const testing::ScopedDescriptorExhaustion none;
    EXPECT_FALSE(PulseInputs().capture_played({}));
    EXPECT_FALSE(own_sound_output()->play(48000, 2, {}));
}

}  // namespace
}  // namespace quillomar::platform
