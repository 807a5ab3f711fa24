#pragma once

#include <opus.h>

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/debug_form.h"

/// Sound as it crosses the network: 48 kHz, mono, in packets of 20 ms.
namespace quillomar::codec {

inline constexpr std::uint32_t kAudioRate = 48'000;
inline constexpr std::size_t kAudioFrameSamples = kAudioRate / 50;

/// What libopus answered.
struct OpusError {
    std::int32_t code;
    std::string message;
    DEBUG_FIELDS(OpusError, code, message)

    static OpusError from_code(int code);
};

/// Why sound could not be encoded or decoded.
namespace opus_codec_error {

struct UnsupportedSampleRate {
    std::uint32_t rate;
    DEBUG_PAYLOAD(UnsupportedSampleRate, rate)
};
struct UnsupportedChannelCount {
    std::uint8_t channels;
    DEBUG_PAYLOAD(UnsupportedChannelCount, channels)
};
struct InvalidSampleCount {
    std::size_t expected;
    std::size_t actual;
    DEBUG_FIELDS(InvalidSampleCount, expected, actual)
};
struct FrameTooLarge {
    std::size_t max;
    std::size_t actual;
    DEBUG_FIELDS(FrameTooLarge, max, actual)
};
struct EmptyFrame {
    DEBUG_NAME(EmptyFrame)
};
struct Opus {
    OpusError error;
    DEBUG_PAYLOAD(Opus, error)
};

}  // namespace opus_codec_error

using OpusCodecError =
    std::variant<opus_codec_error::UnsupportedSampleRate, opus_codec_error::UnsupportedChannelCount,
                 opus_codec_error::InvalidSampleCount, opus_codec_error::FrameTooLarge,
                 opus_codec_error::EmptyFrame, opus_codec_error::Opus>;

/// Compresses one stream of sound.
class OpusEncoder {
 public:
    static std::expected<OpusEncoder, OpusError> create(std::int32_t bits_per_second);

    /// One packet from kAudioFrameSamples samples.
    std::expected<Bytes, OpusCodecError> encode(std::span<const float> samples);

 private:
    struct Destroy {
        void operator()(::OpusEncoder* encoder) const { opus_encoder_destroy(encoder); }
    };
    using State = std::unique_ptr<::OpusEncoder, Destroy>;
    explicit OpusEncoder(State state) : state_(std::move(state)) {}

    State state_;
};

/// Decompresses one stream of sound.
class OpusDecoder {
 public:
    static std::expected<OpusDecoder, OpusCodecError> create(std::uint32_t rate = kAudioRate,
                                                             std::uint8_t channels = 1);

    /// The packet's samples, those of several channels in turn. They may lie outside of -1 to 1.
    std::expected<std::vector<float>, OpusCodecError> decode(ByteView packet);
    /// What may have been in a lost packet of 20 ms: by what the next one tells of it, or if that is lost
    /// too, by what came before.
    std::expected<std::vector<float>, OpusCodecError> conceal(ByteView next_packet);

 private:
    std::expected<std::vector<float>, OpusCodecError> run(ByteView packet, std::size_t most_samples,
                                                          bool one_before);
    struct Destroy {
        void operator()(::OpusDecoder* decoder) const { opus_decoder_destroy(decoder); }
    };
    using State = std::unique_ptr<::OpusDecoder, Destroy>;
    OpusDecoder(State state, std::uint32_t rate, std::uint8_t channels)
        : state_(std::move(state)), most_samples_(rate * 12 / 100), channels_(channels) {}

    State state_;
    std::size_t most_samples_;  ///< of a packet, for each channel: it lasts 120 ms at most
    std::uint8_t channels_;
};

}  // namespace quillomar::codec
