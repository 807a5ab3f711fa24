#pragma once

#include <cstdint>
#include <expected>
#include <variant>

#include "base/bytes.h"
#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why an audio packet is invalid.
namespace audio_error {

struct BufferTooSmall {
    DEBUG_NAME(BufferTooSmall)
};
struct InvalidSchemaVersion {
    std::uint8_t version;
    DEBUG_PAYLOAD(InvalidSchemaVersion, version)
};
struct UnknownCodec {
    std::uint8_t codec;
    DEBUG_PAYLOAD(UnknownCodec, codec)
};
struct UnsupportedAudioMode {
    std::uint8_t channels;
    DEBUG_PAYLOAD(UnsupportedAudioMode, channels)
};
struct UnsupportedSampleRate {
    std::uint8_t khz;
    DEBUG_PAYLOAD(UnsupportedSampleRate, khz)
};
struct UnknownFrameDuration {
    std::uint8_t code;
    DEBUG_PAYLOAD(UnknownFrameDuration, code)
};
struct BadCrc {
    std::uint32_t computed;
    std::uint32_t declared;
    DEBUG_FIELDS(BadCrc, computed, declared)
};
struct OpusBytesMismatch {
    std::uint16_t declared;
    std::size_t actual;
    DEBUG_FIELDS(OpusBytesMismatch, declared, actual)
};
struct EmptyOpusPacket {
    DEBUG_NAME(EmptyOpusPacket)
};
struct OpusPacketTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(OpusPacketTooLarge, length)
};
struct PacketTooLarge {
    std::size_t length;
    DEBUG_PAYLOAD(PacketTooLarge, length)
};
struct DurationCodeMismatch {
    std::uint8_t code;
    std::uint32_t expected;
    std::uint32_t declared;
    DEBUG_FIELDS(DurationCodeMismatch, code, expected, declared)
};
struct ReservedFlagsNonZero {
    std::uint16_t flags;
    DEBUG_PAYLOAD(ReservedFlagsNonZero, flags)
};
struct UnknownNoiseProfile {
    std::uint8_t profile;
    DEBUG_PAYLOAD(UnknownNoiseProfile, profile)
};
struct SeedBytesTooLarge {
    std::uint8_t length;  ///< 255 also stands for any greater length
    DEBUG_PAYLOAD(SeedBytesTooLarge, length)
};
struct SeedBytesMismatch {
    std::uint8_t declared;
    std::size_t actual;
    DEBUG_FIELDS(SeedBytesMismatch, declared, actual)
};
struct ReservedNotZero {
    std::uint8_t value;
    DEBUG_PAYLOAD(ReservedNotZero, value)
};
struct ZeroDuration {
    DEBUG_NAME(ZeroDuration)
};

}  // namespace audio_error

using AudioPayloadError =
    std::variant<audio_error::BufferTooSmall, audio_error::InvalidSchemaVersion, audio_error::UnknownCodec,
                 audio_error::UnsupportedAudioMode, audio_error::UnsupportedSampleRate,
                 audio_error::UnknownFrameDuration, audio_error::BadCrc, audio_error::OpusBytesMismatch,
                 audio_error::EmptyOpusPacket, audio_error::OpusPacketTooLarge, audio_error::PacketTooLarge,
                 audio_error::DurationCodeMismatch, audio_error::ReservedFlagsNonZero,
                 audio_error::UnknownNoiseProfile, audio_error::SeedBytesTooLarge,
                 audio_error::SeedBytesMismatch, audio_error::ReservedNotZero, audio_error::ZeroDuration>;

/// One Opus frame of 48 kHz audio: the payload of an AudioOpus frame. A new packet is mono and 20 ms long.
/// audio_word, audio_extra and audio_flags are part of the format, but nothing reads them.
struct AudioOpusPacket {
    static constexpr std::size_t kHeaderLen = 47;
    static constexpr std::size_t kMaxOpusLen = 1295;
    static constexpr std::uint64_t kPlayoutDelayUs = 40'000;

    std::uint8_t channels = 1;
    std::uint8_t frame_duration_code = 4;
    std::uint64_t sequence = 0;         ///< starts at 1 in each stream
    std::uint64_t capture_time_us = 0;  ///< since the Unix epoch
    std::uint64_t deadline_us = 0;      ///< time to play the packet, by the same clock
    std::uint32_t frame_duration_us = 20'000;
    std::uint32_t audio_word = 0;
    std::uint16_t audio_extra = 256;
    std::uint16_t audio_flags = 0;
    Bytes opus;

    /// Returns a packet for audio that was captured at this time. It is played kPlayoutDelayUs later.
    static AudioOpusPacket captured(std::uint64_t sequence, std::uint64_t capture_time_us, Bytes opus);

    static std::expected<AudioOpusPacket, AudioPayloadError> decode(ByteView payload);
    std::expected<Bytes, AudioPayloadError> encode() const;

    DEBUG_FIELDS(AudioOpusPacket, channels, frame_duration_code, sequence, capture_time_us, deadline_us,
                 frame_duration_us, audio_word, audio_extra, audio_flags, opus)
};

/// Requests that the receiver fills 20 ms of silence with noise: the payload of an AudioComfortNoise frame.
struct AudioComfortNoise {
    static constexpr std::size_t kMaxSeedLen = 32;

    Bytes seed;

    std::expected<Bytes, AudioPayloadError> encode() const;
};

}  // namespace quillomar::protocol
