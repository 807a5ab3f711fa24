#include "protocol/audio/audio_packets.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/crc32c.h"
#include "base/result.h"
#include "protocol/frame.h"

namespace quillomar::protocol {
namespace {

using namespace audio_error;

constexpr std::uint8_t kSchemaVersion = 1;
constexpr std::uint8_t kOpus = 1;
constexpr std::uint8_t kSampleRateKhz = 48;
constexpr std::uint16_t kKnownFlags = 7;
/// The checksum covers all preceding bytes.
constexpr std::size_t kCheckedLen = AudioOpusPacket::kHeaderLen - 4;
constexpr std::array<std::uint32_t, 6> kDurationsUs = {2'500,  5'000,  10'000,
                                                       20'000, 40'000, 60'000};  // code 1 to 6

constexpr std::uint8_t kNoiseProfile = 1;
constexpr std::uint32_t kNoiseDurationUs = 20'000;

Outcome<AudioPayloadError> check_duration(std::uint8_t code, std::uint32_t declared) {
    std::uint32_t expected = kDurationsUs[code - 1];
    if (declared + std::uint64_t{1} < expected || declared > expected + 1) {
        return fail(DurationCodeMismatch{code, expected, declared});
    }
    return {};
}

}  // namespace

AudioOpusPacket AudioOpusPacket::captured(std::uint64_t sequence, std::uint64_t capture_time_us, Bytes opus) {
    AudioOpusPacket packet;
    packet.sequence = sequence;
    packet.capture_time_us = capture_time_us;
    packet.deadline_us = capture_time_us + kPlayoutDelayUs;
    packet.opus = std::move(opus);
    return packet;
}

std::expected<AudioOpusPacket, AudioPayloadError> AudioOpusPacket::decode(ByteView payload) {
    if (payload.size() < kHeaderLen) return fail(BufferTooSmall{});
    std::uint32_t computed = base::crc32c(payload.first(kCheckedLen));
    std::uint32_t declared = base::ByteReader(payload.subspan(kCheckedLen)).u32();
    if (computed != declared) return fail(BadCrc{computed, declared});

    base::ByteReader reader(payload);
    if (std::uint8_t version = reader.u8(); version != kSchemaVersion)
        return fail(InvalidSchemaVersion{version});
    if (std::uint8_t codec = reader.u8(); codec != kOpus) return fail(UnknownCodec{codec});
    AudioOpusPacket packet;
    packet.channels = reader.u8();
    if (packet.channels != 1 && packet.channels != 2) return fail(UnsupportedAudioMode{packet.channels});
    if (std::uint8_t khz = reader.u8(); khz != kSampleRateKhz) return fail(UnsupportedSampleRate{khz});
    packet.frame_duration_code = reader.u8();
    if (packet.frame_duration_code < 1 || packet.frame_duration_code > kDurationsUs.size()) {
        return fail(UnknownFrameDuration{packet.frame_duration_code});
    }
    packet.sequence = reader.u64();
    packet.capture_time_us = reader.u64();
    packet.deadline_us = reader.u64();
    packet.frame_duration_us = reader.u32();
    std::uint16_t opus_len = reader.u16();
    packet.audio_word = reader.u32();
    packet.audio_extra = reader.u16();
    packet.audio_flags = reader.u16();
    if (opus_len == 0) return fail(EmptyOpusPacket{});
    if (packet.audio_flags > kKnownFlags) return fail(ReservedFlagsNonZero{packet.audio_flags});
    TRY_DO(check_duration(packet.frame_duration_code, packet.frame_duration_us));

    ByteView opus = payload.subspan(kHeaderLen);
    if (opus.size() != opus_len) return fail(OpusBytesMismatch{opus_len, opus.size()});
    packet.opus.assign(opus.begin(), opus.end());
    return packet;
}

std::expected<Bytes, AudioPayloadError> AudioOpusPacket::encode() const {
    if (opus.empty()) return fail(EmptyOpusPacket{});
    if (opus.size() > std::numeric_limits<std::uint16_t>::max()) return fail(OpusPacketTooLarge{opus.size()});
    if (opus.size() > kMaxOpusLen) return fail(PacketTooLarge{Frame::kHeaderLen + kHeaderLen + opus.size()});

    Bytes out;
    out.reserve(kHeaderLen + opus.size());
    base::ByteWriter writer(out);
    writer.u8(kSchemaVersion).u8(kOpus).u8(channels).u8(kSampleRateKhz).u8(frame_duration_code);
    writer.u64(sequence).u64(capture_time_us).u64(deadline_us).u32(frame_duration_us);
    writer.u16(static_cast<std::uint16_t>(opus.size())).u32(audio_word).u16(audio_extra).u16(audio_flags);
    writer.u32(base::crc32c(out)).bytes(opus);
    return out;
}

std::expected<Bytes, AudioPayloadError> AudioComfortNoise::encode() const {
    if (seed.size() > kMaxSeedLen) {
        return fail(SeedBytesTooLarge{static_cast<std::uint8_t>(std::min<std::size_t>(seed.size(), 255))});
    }
    Bytes out;
    base::ByteWriter writer(out);
    writer.u8(kSchemaVersion).u8(kNoiseProfile).u64(100).u64(50'000).u32(kNoiseDurationUs).u16(16);
    writer.u8(static_cast<std::uint8_t>(seed.size())).u8(0);
    writer.u32(base::crc32c(out)).bytes(seed);
    return out;
}

}  // namespace quillomar::protocol
