/*
 * Wraps libopus for mono encoding at a fixed rate and for decoding at the rate and channel count
 * of the stream. The create functions return an object only if libopus accepted its setup. Both
 * decode() and conceal() end in run(), and they share one decoder state, so packets and gaps must
 * be handled in stream order.
 */
#include "codec/opus_codec.h"

#include <algorithm>

#include "base/result.h"

namespace quillomar::codec {

using namespace opus_codec_error;

namespace {

// Serves both as the space for an encoded packet and as the largest packet that decode() accepts.
constexpr std::size_t kMaxPacketBytes = 1500;
constexpr int kExpectedLossPercent = 10;

}  // namespace

OpusError OpusError::from_code(int code) {
    std::string text = opus_strerror(code);
    if (text == "unknown error") text = "unknown libopus error";
    return {code, std::move(text)};
}

std::expected<OpusEncoder, OpusError> OpusEncoder::create(std::int32_t bits_per_second) {
    int status = OPUS_OK;
    State state(opus_encoder_create(kAudioRate, 1, OPUS_APPLICATION_AUDIO, &status));
    if (status != OPUS_OK) return fail(OpusError::from_code(status));
    if (!state) return fail(OpusError::from_code(OPUS_ALLOC_FAIL));
    // All four calls run before the first result is checked. The expected loss matters for the
    // error correction: at 0 percent, libopus adds no recovery data.
    for (int result : {opus_encoder_ctl(state.get(), OPUS_SET_BITRATE(bits_per_second)),
                       opus_encoder_ctl(state.get(), OPUS_SET_INBAND_FEC(1)),
                       opus_encoder_ctl(state.get(), OPUS_SET_PACKET_LOSS_PERC(kExpectedLossPercent)),
                       opus_encoder_ctl(state.get(), OPUS_SET_DTX(0))}) {
        if (result != OPUS_OK) return fail(OpusError::from_code(result));
    }
    return OpusEncoder(std::move(state));
}

std::expected<Bytes, OpusCodecError> OpusEncoder::encode(std::span<const float> samples) {
    // libopus gets only a pointer and reads kAudioFrameSamples values from it, so a shorter span
    // would be read past its end.
    if (samples.size() != kAudioFrameSamples) {
        return fail(InvalidSampleCount{kAudioFrameSamples, samples.size()});
    }
    Bytes packet(kMaxPacketBytes);
    const int length =
        opus_encode_float(state_.get(), samples.data(), kAudioFrameSamples, packet.data(), kMaxPacketBytes);
    if (length < 0) return fail(Opus{OpusError::from_code(length)});
    packet.resize(static_cast<std::size_t>(length));
    return packet;
}

std::expected<OpusDecoder, OpusCodecError> OpusDecoder::create(std::uint32_t rate, std::uint8_t channels) {
    constexpr std::uint32_t kRates[] = {8000, 12000, 16000, 24000, 48000};
    if (std::ranges::find(kRates, rate) == std::end(kRates)) return fail(UnsupportedSampleRate{rate});
    if (channels < 1 || channels > 2) return fail(UnsupportedChannelCount{channels});
    int status = OPUS_OK;
    State state(opus_decoder_create(static_cast<std::int32_t>(rate), channels, &status));
    if (status != OPUS_OK) return fail(Opus{OpusError::from_code(status)});
    if (!state) return fail(Opus{OpusError::from_code(OPUS_ALLOC_FAIL)});
    return OpusDecoder(std::move(state), rate, channels);
}

std::expected<std::vector<float>, OpusCodecError> OpusDecoder::decode(ByteView packet) {
    if (packet.empty()) return fail(EmptyFrame{});
    if (packet.size() > kMaxPacketBytes) return fail(FrameTooLarge{kMaxPacketBytes, packet.size()});
    return run(packet, max_samples_, false);
}

// Fills the gap of one lost packet. If the next packet has arrived, its recovery data is used, and
// it must still be passed to decode() afterwards for its own audio. If it is empty, libopus
// extrapolates from the past.
std::expected<std::vector<float>, OpusCodecError> OpusDecoder::conceal(ByteView next_packet) {
    constexpr std::size_t kInLongest = 6;  // 20 ms of up to 120 ms
    // libopus fills as much time as it is asked for here, so the length must match the gap: at 48
    // kHz, 120 ms are 5760 samples per channel, and a sixth is 960.
    return run(next_packet, max_samples_ / kInLongest, !next_packet.empty());
}

std::expected<std::vector<float>, OpusCodecError> OpusDecoder::run(ByteView packet, std::size_t max_samples,
                                                                   bool recover_previous) {
    std::vector<float> samples(max_samples * channels_);
    // A null pointer tells libopus that the packet is lost.
    const int decoded = opus_decode_float(state_.get(), packet.empty() ? nullptr : packet.data(),
                                          static_cast<std::int32_t>(packet.size()), samples.data(),
                                          static_cast<int>(max_samples), recover_previous ? 1 : 0);
    if (decoded < 0) return fail(Opus{OpusError::from_code(decoded)});
    // libopus counts samples per channel, but the channels are interleaved: 960 decoded stereo
    // samples are 1920 values.
    samples.resize(static_cast<std::size_t>(decoded) * channels_);
    return samples;
}

}  // namespace quillomar::codec
