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

/// Encodes and decodes audio: 48 kHz, mono, in packets of 20 ms.
namespace quillomar::codec {

inline constexpr std::uint32_t kAudioRate = 48'000;
inline constexpr std::size_t kAudioFrameSamples = kAudioRate / 50;

/// An error code of libopus, with its message.
struct OpusError {
    std::int32_t code;
    std::string message;
    DEBUG_FIELDS(OpusError, code, message)

    static OpusError from_code(int code);
};

/// Reasons why audio could not be encoded or decoded.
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

/// Encodes one audio stream.
class OpusEncoder {
 public:
    static std::expected<OpusEncoder, OpusError> create(std::int32_t bits_per_second);

    /// Encodes kAudioFrameSamples samples into one packet.
    std::expected<Bytes, OpusCodecError> encode(std::span<const float> samples);

 private:
    struct Destroy {
        void operator()(::OpusEncoder* encoder) const { opus_encoder_destroy(encoder); }
    };
    using State = std::unique_ptr<::OpusEncoder, Destroy>;
    explicit OpusEncoder(State state) : state_(std::move(state)) {}

    State state_;
};

/// Decodes one audio stream.
class OpusDecoder {
 public:
    static std::expected<OpusDecoder, OpusCodecError> create(std::uint32_t rate = kAudioRate,
                                                             std::uint8_t channels = 1);

    /// Returns the samples of a packet, interleaved if there are several channels. They can exceed the range
    /// of -1 to 1.
    std::expected<std::vector<float>, OpusCodecError> decode(ByteView packet);
    /// Returns a replacement for a lost packet of 20 ms. It is based on the redundant data in the next
    /// packet, or, if `next_packet` is empty, on the previous audio.
    std::expected<std::vector<float>, OpusCodecError> conceal(ByteView next_packet);

 private:
    std::expected<std::vector<float>, OpusCodecError> run(ByteView packet, std::size_t max_samples,
                                                          bool recover_previous);
    struct Destroy {
        void operator()(::OpusDecoder* decoder) const { opus_decoder_destroy(decoder); }
    };
    using State = std::unique_ptr<::OpusDecoder, Destroy>;
    OpusDecoder(State state, std::uint32_t rate, std::uint8_t channels)
        : state_(std::move(state)), max_samples_(rate * 12 / 100), channels_(channels) {}

    State state_;
    std::size_t max_samples_;  ///< samples per channel in the longest possible packet (120 ms)
    std::uint8_t channels_;
};

}  // namespace quillomar::codec
