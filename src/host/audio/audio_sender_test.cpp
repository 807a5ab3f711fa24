#include "host/audio/audio_sender.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "base/guarded.h"
#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "host/desktop/mock_backend.h"
#include "host/session/testing/memory_session.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::host {
namespace {

using platform::capture_error::OsError;
using ::testing::HasSubstr;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

TEST(AudioStreamEnabled, FollowsTheEnvironmentThenTheDesktop) {
    testing::ScopedEnvironment environment;
    for (const char* text : {" 1 ", "0", "true", "11"}) {
        environment.set("QUILLOMAR_AUDIO_STREAM", text);
        EXPECT_EQ(audio_stream_enabled(true), std::string_view(text) == " 1 ") << text;
    }
    environment.unset("QUILLOMAR_AUDIO_STREAM");
    EXPECT_TRUE(audio_stream_enabled(true));
    EXPECT_FALSE(audio_stream_enabled(false));
}

struct Tone {
    base::Guarded<bool> playing;
    base::Guarded<bool> over;  ///< the tone has ended, and all of it was sent
    int silent_chunks = 0;     ///< chunks of 10 ms before the tone, and as many after it
};

/// Plays 440 Hz for half a second, three times as loud on the left as on the right. Silent until `playing` is
/// set.
class ToneStream : public AudioStream {
 public:
    explicit ToneStream(Tone& tone) : tone_(tone) {}

    std::expected<AudioChunk, CaptureError> next_chunk() override {
        const Instant deadline = base::monotonic_now() + 10ms;
        if (!tone_.playing.wait_until(deadline, [](bool playing) { return playing; }))
            return fail(OsError{OsError::kTimedOut, "no sound came"});
        if (chunk_++ == 2 * tone_.silent_chunks + 50) {
            tone_.over.set(true);
            return fail(OsError{-1, "the sound server is gone"});
        }
        std::vector<std::int16_t> samples;
        for (int i = 0; i < 480; ++i) {
            const bool silent = chunk_ <= tone_.silent_chunks || chunk_ > tone_.silent_chunks + 50;
            const double volume = silent ? 0 : 32'768;
            const double wave = std::sin(2 * std::numbers::pi * 440 * time_++ / 48'000) * volume;
            samples.push_back(static_cast<std::int16_t>(0.6 * wave));
            samples.push_back(static_cast<std::int16_t>(0.2 * wave));
        }
        return AudioChunk{std::move(samples), 0, 48'000, 2};
    }

 private:
    Tone& tone_;
    int chunk_ = 0;
    int time_ = 0;
};

class MusicalDesktop : public MockBackend {
 public:
    std::expected<std::unique_ptr<AudioStream>, CaptureError> start_audio(const AudioDeviceId&,
                                                                          const AudioConfig&) override {
        return std::make_unique<ToneStream>(tone);
    }
    Tone tone;
};

class AudioSenderTest : public ::testing::Test {
 protected:
    testing::MemorySession session;
    MusicalDesktop desktop;
    std::shared_ptr<AudioActivity> activity = std::make_shared<AudioActivity>();
    std::unique_ptr<AudioSender> sender = AudioSender::start(session.link, desktop, {}, activity);

    void play() {
        desktop.tone.playing.set(true);
        EXPECT_TRUE(desktop.tone.over.wait_until(base::monotonic_now() + testing::kTimeout,
                                                 [](bool over) { return over; }));
    }
};

TEST_F(AudioSenderTest, SendsTheHostsAudioInPacketsOf20Milliseconds) {
    play();
    const auto frames = session.sent();
    ASSERT_EQ(frames.size(), 25U);
    EXPECT_TRUE(activity->is_active(base::monotonic_now()));
    auto decoder = codec::OpusDecoder::create().value();
    double power = 0;
    for (std::uint64_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(frames[i].channel, protocol::Channel::Audio);
        EXPECT_EQ(frames[i].stream_id, protocol::Frame::kSoundStream);
        const auto packet = protocol::AudioOpusPacket::decode(frames[i].payload).value();
        EXPECT_EQ(packet.sequence, i + 1);
        const auto samples = decoder.decode(packet.opus).value();
        ASSERT_EQ(samples.size(), codec::kAudioFrameSamples);
        if (i < 5) continue;  // the codec needs some time to adjust
        for (const float sample : samples) power += sample * sample / (20.0 * codec::kAudioFrameSamples);
    }
    EXPECT_NEAR(std::sqrt(2 * power), 0.4, 0.04) << "mean of both channels";
}

TEST_F(AudioSenderTest, SendsOnlyTheFirstSecondOfSilenceAfterSound) {
    desktop.tone.silent_chunks = 500;
    play();
    const auto frames = session.sent();
    ASSERT_EQ(frames.size(), 25U + 50U);
    const auto first_sound = protocol::AudioOpusPacket::decode(frames[0].payload).value();
    EXPECT_EQ(first_sound.sequence, 251U) << "a large gap isn't treated as packet loss";
}

TEST_F(AudioSenderTest, DuplicatesPrecedeTheNextPacketAndAreAcceptedOnce) {
    sender->send_twice(true);
    play();
    std::vector<Bytes> packets;
    std::size_t received = 0;
    while (true) {
        const auto next = session.outbox->next(base::monotonic_now());
        const auto* packet = std::get_if<Bytes>(&next);
        if (!packet) break;
        packets.push_back(*packet);
        protocol::Frame frame = protocol::Frame::decode(*packet).value();
        if (session.to_controller.decrypt_frame(frame)) ++received;
    }
    ASSERT_EQ(packets.size(), 49U);
    for (std::size_t i = 0; i + 1 < packets.size(); i += 2) EXPECT_EQ(packets[i], packets[i + 1]);
    EXPECT_EQ(received, 25U);
}

TEST_F(AudioSenderTest, SendsNoAudioToACongestedRelay) {
    ASSERT_TRUE(session.link.listener.send_frame({}, {}));
    sender->limit_backlog(10);
    CaptureStderr();
    play();
    EXPECT_THAT(GetCapturedStderr(), HasSubstr("    [audio] dropped (tcp relay backlog) total=1\n"));
    EXPECT_FALSE(activity->is_active(base::monotonic_now()));
}

TEST(AudioSender, LogsThatTheHostHasNoAudio) {
    testing::MemorySession session;
    MockBackend silent(MockBackend::State{.displays = {}, .audio_inputs = {}, .granted = {}});
    CaptureStderr();
    EXPECT_FALSE(AudioSender::start(session.link, silent, {}, nullptr));
    EXPECT_EQ(
        GetCapturedStderr(),
        "    [audio] start_audio_capture failed (video unaffected): PermissionDenied { resource: Audio }\n");
}

}  // namespace
}  // namespace quillomar::host
