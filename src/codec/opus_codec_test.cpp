/*
 * Sends sine tones through an encoder and a decoder and measures the amplitude of single
 * frequencies in the output, because a lossy codec doesn't return the same samples. Both codec
 * objects keep state from packet to packet, so each test creates its own and passes the frames on
 * in order. Refused input is compared through its debug text, which covers the kind of error and
 * its values at once.
 */
#include "codec/opus_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace quillomar::codec {
namespace {

// Amounts to 280 bytes per packet of 20 ms on average, far below the limit of 1295 checked below.
constexpr std::int32_t kBitrate = 112'000;

// `from` is the position in the whole stream, so that the phase continues across frames. A frame
// holds 8.8 periods of 440 Hz; starting each one at zero would put a jump at every boundary.
std::vector<float> tone(std::size_t from, double hertz) {
    std::vector<float> samples(kAudioFrameSamples);
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double seconds = static_cast<double>(from + i) / kAudioRate;
        samples[i] = static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * hertz * seconds));
    }
    return samples;
}

/// Returns the amplitude of a frequency in the samples.
double amplitude(std::span<const float> samples, double hertz) {
    // Correlating with both sine and cosine makes the result independent of the phase, which the
    // delay of the codec shifts. A matching tone of amplitude 0.5 sums up to a quarter of the
    // sample count, hence the factor 2.
    double sine = 0;
    double cosine = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / kAudioRate;
        sine += samples[i] * std::sin(angle);
        cosine += samples[i] * std::cos(angle);
    }
    return 2 * std::hypot(sine, cosine) / static_cast<double>(samples.size());
}

TEST(Opus, PreservesATone) {
    auto encoder = OpusEncoder::create(kBitrate).value();
    auto decoder = OpusDecoder::create().value();
    std::vector<float> received;
    for (std::size_t frame = 0; frame < 50; ++frame) {
        const Bytes packet = encoder.encode(tone(frame * kAudioFrameSamples, 440)).value();
        EXPECT_LE(packet.size(), 1295);  // fits into a network packet
        const auto samples = decoder.decode(packet).value();
        ASSERT_EQ(samples.size(), kAudioFrameSamples);
        received.insert(received.end(), samples.begin(), samples.end());
    }
    // Skips the first 100 ms, in which the codec settles. The 800 ms after that hold exactly 352
    // periods of 440 Hz, so no partial period distorts the measurement.
    const auto settled = std::span(received).subspan(4800, 38400);
    EXPECT_NEAR(amplitude(settled, 440), 0.5, 0.02);
    // Twice the frequency of the tone, where harmonic distortion would show.
    EXPECT_LT(amplitude(settled, 880), 0.01);
    EXPECT_FALSE(encoder.encode(std::vector<float>(kAudioFrameSamples)).value().empty()) << "silence";
}

TEST(Opus, ConcealsLostPackets) {
    for (const std::size_t lost : {1, 2}) {
        auto encoder = OpusEncoder::create(kBitrate).value();
        auto decoder = OpusDecoder::create().value();
        std::size_t frame = 0;
        const auto encode = [&] { return encoder.encode(tone(frame++ * kAudioFrameSamples, 440)).value(); };
        for (int i = 0; i < 20; ++i) decoder.decode(encode()).value();
        // The encoder moves on with these packets, but the decoder never sees them.
        for (std::size_t i = 0; i < lost; ++i) (void)encode();
        const Bytes next = encode();
        for (std::size_t left = lost; left > 0; --left) {
            // Only the packet right before `next` can be recovered from its redundant data. With
            // two lost packets, the first call therefore gets an empty view and continues the
            // previous audio.
            const auto samples = decoder.conceal(left == 1 ? ByteView(next) : ByteView()).value();
            ASSERT_EQ(samples.size(), kAudioFrameSamples);
            EXPECT_GT(amplitude(samples, 440), 0.1) << left;
        }
        // conceal() has only produced the frame before `next`, so the packet itself must still be
        // decoded.
        EXPECT_NEAR(amplitude(decoder.decode(next).value(), 440), 0.5, 0.15);
    }
}

TEST(Opus, EncoderAcceptsOnlyWholeFrames) {
    auto encoder = OpusEncoder::create(kBitrate).value();
    EXPECT_EQ(base::debug(encoder.encode(std::vector<float>(959)).error()),
              "InvalidSampleCount { expected: 960, actual: 959 }");
    EXPECT_EQ(base::debug(encoder.encode(std::vector<float>(961)).error()),
              "InvalidSampleCount { expected: 960, actual: 961 }");
    EXPECT_TRUE(encoder.encode(std::vector<float>(960)));
    EXPECT_EQ(base::debug(OpusEncoder::create(0).error()),
              R"(OpusError { code: -1, message: "invalid argument" })");
    EXPECT_EQ(OpusError::from_code(-99).message, "unknown libopus error");
}

TEST(Opus, DecoderSurvivesInvalidPackets) {
    auto decoder = OpusDecoder::create().value();
    EXPECT_EQ(base::debug(decoder.decode({}).error()), "EmptyFrame");
    EXPECT_EQ(base::debug(decoder.decode(Bytes(1501)).error()), "FrameTooLarge { max: 1500, actual: 1501 }");
    // The two lowest bits of the first byte announce a packet with a frame count in its second
    // byte, which is absent here.
    EXPECT_EQ(base::debug(decoder.decode(Bytes{0xFF}).error()),
              R"(Opus(OpusError { code: -4, message: "corrupted stream" }))");
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        Bytes noise(1 + random() % 400);
        std::ranges::generate(noise, [&] { return static_cast<std::uint8_t>(random()); });
        // 5760 samples are 120 ms, the longest possible packet. Errors are fine here and count as
        // zero samples.
        EXPECT_LE(decoder.decode(noise).value_or(std::vector<float>{}).size(), 5760);
    }
    EXPECT_EQ(base::debug(OpusDecoder::create(44'100).error()), "UnsupportedSampleRate(44100)");
    EXPECT_EQ(base::debug(OpusDecoder::create(48'000, 3).error()), "UnsupportedChannelCount(3)");
    // The zero byte announces one mono frame of 10 ms: 80 samples at 8 kHz, returned for both
    // channels of the decoder.
    EXPECT_EQ(OpusDecoder::create(8'000, 2)->decode(Bytes{0}).value().size(), 160);
}

}  // namespace
}  // namespace quillomar::codec
