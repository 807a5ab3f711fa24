/*
 * Measures the delay from a host's packets to the sound that the server plays. A host thread sends
 * a packet every 20 ms, silent or with a tone depending on a shared flag. The test sets the flag
 * and takes the time until the captured sound becomes loud.
 */
#include "client/audio/audio_playback.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "base/testing/eventually.h"
#include "codec/opus_codec.h"
#include "platform/linux/pulse_inputs.h"
#include "platform/testing/sound_server.h"
#include "protocol/audio/audio_packets.h"

namespace quillomar::client {
namespace {

/// Generates a host's audio in packets of 20 ms: silence at first, later a tone.
class Host {
 public:
    Bytes next(bool tone) {
        std::vector<float> samples(codec::kAudioFrameSamples);
        if (tone) {
            // phase_ is a member, so the wave continues without a jump from one packet to the
            // next.
            for (float& sample : samples) sample = 0.5F * std::sin(phase_ += 0.0576F);  // 440 Hz
        }
        return protocol::AudioOpusPacket::captured(++packets_, 1, encoder_.encode(samples).value())
            .encode()
            .value();
    }

 private:
    codec::OpusEncoder encoder_ = codec::OpusEncoder::create(64'000).value();
    std::uint64_t packets_ = 0;
    float phase_ = 0;
};

TEST(AudioPlayback, HasLowLatency) {
    testing::SoundServer server;
    AudioPlayback playback;
    playback.start(platform::own_sound_output());
    const auto capture = platform::PulseInputs().capture_played({}).value();
    std::atomic<bool> tone = false;
    std::jthread host([&, host = Host()](const std::stop_token& stop) mutable {
        // The due time advances by a fixed step, so a late wake-up doesn't lower the average
        // packet rate.
        for (Instant due = base::monotonic_now(); !stop.stop_requested(); due += 20ms) {
            std::this_thread::sleep_until(due);
            playback.on_payload(host.next(tone), true);
        }
    });
    const auto wait_until_loud = [&](bool loud) {
        while (true) {
            const auto received = capture->read(base::monotonic_now() + testing::kTimeout).value();
            const auto& samples = std::get<std::vector<float>>(received);
            // max needs at least one sample, so empty reads are skipped; 0.2 lies between silence
            // and the tone's peak of 0.5.
            if (!samples.empty() && (std::ranges::max(samples) > 0.2F) == loud) return;
        }
    };
    EXPECT_TRUE(testing::eventually("audio that doesn't lag behind the video", [&] {
        // Sound from an earlier attempt must have faded, or the second wait would end at once.
        wait_until_loud(false);
        const Instant start = base::monotonic_now();
        tone = true;
        wait_until_loud(true);
        // Includes up to 20 ms until the host generates its next packet.
        const Duration latency = base::monotonic_now() - start;
        tone = false;
        return latency < 90ms;
    }));
}

}  // namespace
}  // namespace quillomar::client
