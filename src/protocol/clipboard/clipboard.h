#pragma once

#include <array>
#include <expected>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/clipboard/clipboard_error.h"

/// The messages in ClipboardText frames, in both directions. A short text is sent in one message, a long one
/// in numbered chunks that are acknowledged. The first byte determines the type of the message.
namespace quillomar::protocol {

constexpr std::size_t kMaxClipboardTextLen = 262'144;

/// A text in a single message.
struct ClipboardPayload {
    /// Maximum length that fits into one frame. Longer texts are sent in chunks.
    static constexpr std::size_t kMaxLenInOneFrame = 1316;

    std::string content;  ///< as received; text() checks the encoding

    static std::expected<ClipboardPayload, ClipboardPayloadError> new_text(std::string text);
    static std::expected<ClipboardPayload, ClipboardPayloadError> decode(ByteView payload);
    std::expected<Bytes, ClipboardPayloadError> encode() const;
    std::expected<std::string, ClipboardPayloadError> text() const;
    DEBUG_FIELDS(ClipboardPayload, content)
};

/// Returns the header of a text's first chunk, to announce a text that is too long to be sent. All receivers
/// reject it with TextTooLarge, including those that don't notify their user.
Bytes announce_too_large_text(std::size_t length);

/// A part of a long text.
struct ClipboardChunk {
    static constexpr std::uint8_t kWantsAck = 1;
    static constexpr std::uint16_t kMinSize = 512;
    static constexpr std::uint16_t kMaxSize = 1200;

    std::uint8_t chunk_flags = 0;
    std::uint32_t transfer_id = 0;
    std::uint32_t total_bytes = 0;
    std::uint16_t chunk_size = kMaxSize;  ///< size of all chunks except the last one
    std::uint16_t chunk_count = 0;
    std::uint16_t chunk_index = 0;
    std::array<std::uint8_t, 32> text_sha256{};  ///< digest of the whole text
    Bytes data;

    static std::expected<ClipboardChunk, ClipboardChunkError> decode(ByteView payload);
    std::expected<Bytes, ClipboardChunkError> encode() const;
    /// Checks that the numbers are consistent with each other and with the data.
    Outcome<ClipboardChunkError> check() const;
    DEBUG_FIELDS(ClipboardChunk, chunk_flags, transfer_id, total_bytes, chunk_size, chunk_count, chunk_index,
                 text_sha256, data)
};

enum class ClipboardAckStatus : std::uint8_t { Partial = 0, Complete = 1, Rejected = 2, Stale = 3 };

/// The receiver's answer to chunks.
struct ClipboardChunkAck {
    static constexpr std::size_t kMaxCount = 512;

    std::uint32_t transfer_id = 0;
    ClipboardAckStatus status = ClipboardAckStatus::Partial;
    std::uint16_t chunk_count = 0;  ///< 0 in a final answer
    Bytes received_bitmap = {};     ///< chunk 0 is the top bit of byte 0

    static ClipboardChunkAck partial(std::uint32_t transfer_id, const std::vector<bool>& received);
    static std::expected<ClipboardChunkAck, ClipboardChunkError> decode(ByteView payload);
    std::expected<Bytes, ClipboardChunkError> encode() const;
    bool has(std::size_t chunk) const { return (received_bitmap[chunk / 8] >> (7 - chunk % 8) & 1) != 0; }
    DEBUG_FIELDS(ClipboardChunkAck, transfer_id, status, chunk_count, received_bitmap)

 private:
    Outcome<ClipboardChunkError> check() const;
};

using ClipboardWire = std::variant<ClipboardPayload, ClipboardChunk, ClipboardChunkAck>;

std::expected<ClipboardWire, ClipboardWireError> decode_clipboard_wire(ByteView payload);

}  // namespace quillomar::protocol
