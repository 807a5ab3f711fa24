#pragma once

#include <expected>
#include <optional>
#include <span>

#include "base/bytes.h"
#include "protocol/error.h"
#include "protocol/payload_type.h"

namespace quillomar::protocol {

enum class Channel : std::uint8_t { Control = 0, Video = 1, Audio = 2, Input = 3, File = 4 };

/// A type-length-value field between header and payload.
struct Extension {
    static constexpr std::uint16_t kMandatory = 0x8000;

    std::uint16_t ext_type = 0;  ///< bit 15: mandatory; bits 0 to 14: number
    Bytes value;

    /// Returns the extension that identifies this protocol in frames of handshakes and relays.
    static Extension session();

    std::uint16_t number() const { return ext_type & ~kMandatory; }
    DEBUG_FIELDS(Extension, ext_type, value)
};

/// The first 58 bytes of a frame, for programs that forward frames without decoding them.
struct FrameHeader {
    static constexpr std::size_t kLen = 58;

    std::uint64_t connection_id = 0;
    std::uint32_t session_marker = 0;
    std::uint64_t seq = 0;
    std::uint64_t timestamp_us = 0;
    Channel channel = Channel::Control;
    std::uint8_t stream_id = 0;
    std::uint16_t flags = 0;
    std::uint16_t payload_type = 0;  ///< may be an unknown type of a newer peer
    std::uint16_t extensions_len = 0;
    std::uint16_t payload_len = 0;
    std::uint64_t aux_a = 0;
    std::uint64_t aux_b = 0;

    /// Doesn't check the lengths against the datagram.
    static std::expected<FrameHeader, ProtocolError> decode(ByteView datagram);
    bool is(PayloadType type) const { return payload_type == static_cast<std::uint16_t>(type); }
};

/// A packet of this protocol, over UDP and inside TCP streams: a header of 58 bytes, extensions and a
/// payload.
struct Frame {
    static constexpr std::size_t kHeaderLen = FrameHeader::kLen;
    static constexpr std::size_t kMaxLen = 1400;
    static constexpr std::size_t kMaxExtensionsLen = 512;

    static constexpr std::uint16_t kFlagEncrypted = 0x0001;
    static constexpr std::uint16_t kFlagKeyframe = 0x0002;
    static constexpr std::uint16_t kFlagEndOfFrame = 0x0010;
    static constexpr std::uint16_t kFlagVideoThird = 0x0020;  ///< set in keyframes, ignored by receivers

    /// `session_marker` of all frames outside a controller's running session.
    static constexpr std::uint32_t kMarkerV2 = 0x5A515632;  // "ZQV2"

    /// `stream_id` of messages by type, in both directions. All other messages have 0.
    static constexpr std::uint8_t kInputStream = 1;
    static constexpr std::uint8_t kSoundStream = 1;
    static constexpr std::uint8_t kFileStream = 2;
    static constexpr std::uint8_t kVideoStream = 16;

    std::uint64_t connection_id = 0;
    std::uint32_t session_marker = 0;
    std::uint64_t seq = 0;
    std::uint64_t timestamp_us = 0;
    Channel channel = Channel::Control;
    std::uint8_t stream_id = 0;
    std::uint16_t flags = 0;
    PayloadType payload_type = PayloadType::ControlPing;
    std::uint64_t aux_a = 0;  ///< always 0, like aux_b
    std::uint64_t aux_b = 0;
    std::vector<Extension> extensions;
    Bytes payload;

    /// Decodes a frame that must fill the whole input.
    static std::expected<Frame, ProtocolError> decode(ByteView datagram);
    /// Like decode(), but reuses the buffers of an existing frame.
    static std::expected<void, ProtocolError> decode_into(Frame& frame, ByteView datagram);

    std::expected<Bytes, ProtocolError> encode() const;
    /// Like encode(), but reuses the memory of `out`.
    std::expected<void, ProtocolError> encode_into(Bytes& out) const;
    /// Like encode(), but appends to `out`.
    std::expected<void, ProtocolError> append_to(Bytes& out) const;

    std::expected<std::size_t, ProtocolError> encoded_len() const;
    bool fits_one_packet() const;

    /// Writes only the header, with the given lengths. The session layer authenticates it together with the
    /// payload.
    void write_header(std::span<std::uint8_t, kHeaderLen> out, std::uint16_t extensions_len,
                      std::uint16_t payload_len) const;

    DEBUG_FIELDS(Frame, connection_id, session_marker, seq, timestamp_us, channel, stream_id, flags,
                 payload_type, aux_a, aux_b, extensions, payload)
};

/// Returns the number of the payload type if it is unknown and the datagram is long enough for a frame.
/// Doesn't check anything else. Receivers limit the number of such frames before they decode them.
std::optional<std::uint16_t> unknown_payload_type(ByteView datagram);

}  // namespace quillomar::protocol
