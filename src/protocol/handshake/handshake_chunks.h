#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <optional>
#include <variant>
#include <vector>

#include "base/bytes.h"
#include "base/debug_form.h"

namespace quillomar::protocol {

/// The reasons why a chunk of a handshake message, or the assembled message, is invalid.
namespace hs_chunk_error {

struct ChunkTooShort {
    DEBUG_NAME(ChunkTooShort)
};
struct ChunkBadLeadByte {
    std::uint8_t byte;
    DEBUG_PAYLOAD(ChunkBadLeadByte, byte)
};
struct ChunkBadChecksum {
    DEBUG_NAME(ChunkBadChecksum)
};
struct ChunkCountZero {
    DEBUG_NAME(ChunkCountZero)
};
struct ChunkIndexOutOfRange {
    std::uint16_t index;
    std::uint16_t count;
    DEBUG_FIELDS(ChunkIndexOutOfRange, index, count)
};
struct ChunkRangeInvalid {
    std::uint32_t offset;
    std::uint16_t length;
    std::uint32_t total;
    DEBUG_FIELDS(ChunkRangeInvalid, offset, length, total)
};
struct ChunkLengthMismatch {
    std::size_t declared;
    std::size_t actual;
    DEBUG_FIELDS(ChunkLengthMismatch, declared, actual)
};
struct ChunkEmpty {
    DEBUG_NAME(ChunkEmpty)
};
struct MessageTooLarge {
    std::size_t total;
    std::size_t limit;
    DEBUG_FIELDS(MessageTooLarge, total, limit)
};
struct TooManyMessages {
    std::size_t limit;
    DEBUG_FIELDS(TooManyMessages, limit)
};
struct MessageGap {
    std::size_t expected;
    std::size_t found;
    DEBUG_FIELDS(MessageGap, expected, found)
};
struct ChunkInconsistent {
    DEBUG_NAME(ChunkInconsistent)
};

}  // namespace hs_chunk_error

using HsChunkError = std::variant<
    hs_chunk_error::ChunkTooShort, hs_chunk_error::ChunkBadLeadByte, hs_chunk_error::ChunkBadChecksum,
    hs_chunk_error::ChunkCountZero, hs_chunk_error::ChunkIndexOutOfRange, hs_chunk_error::ChunkRangeInvalid,
    hs_chunk_error::ChunkLengthMismatch, hs_chunk_error::ChunkEmpty, hs_chunk_error::MessageTooLarge,
    hs_chunk_error::TooManyMessages, hs_chunk_error::MessageGap, hs_chunk_error::ChunkInconsistent>;

/// A chunk of a handshake message that is too long for one frame: the payload of an HsChunk frame.
struct HsChunkPacket {
    static constexpr std::size_t kHeaderLen = 28;
    static constexpr std::size_t kMaxDataLen = 1314;  ///< fills a frame without extensions

    std::uint8_t flags = 0;
    std::uint32_t message_id = 0;          ///< identical in all chunks of a message
    std::uint16_t inner_payload_type = 0;  ///< payload type of the whole message
    std::uint16_t chunk_index = 0;
    std::uint16_t chunk_count = 0;
    std::uint32_t chunk_offset = 0;
    std::uint32_t total_len = 0;
    Bytes data;

    static std::expected<HsChunkPacket, HsChunkError> decode(ByteView payload);
    Bytes encode() const;

    DEBUG_FIELDS(HsChunkPacket, flags, message_id, inner_payload_type, chunk_index, chunk_count, chunk_offset,
                 total_len, data)
};

/// Splits a message into the payloads of its HsChunk frames, in the order in which to send them.
std::expected<std::vector<Bytes>, HsChunkError> fragment_handshake_message(std::uint32_t message_id,
                                                                           std::uint16_t inner_payload_type,
                                                                           ByteView message);

/// Assembles handshake messages from chunks in any order. Use a new object for each handshake.
class HsChunkReassembler {
 public:
    static constexpr std::size_t kMaxMessages = 16;

    struct Message {
        std::uint32_t message_id;
        std::uint16_t inner_payload_type;
        Bytes bytes;
        DEBUG_FIELDS(Message, message_id, inner_payload_type, bytes)
    };

    explicit HsChunkReassembler(std::size_t max_message_len) : max_message_len_(max_message_len) {}

    /// Returns the message if this chunk completes it, or std::nullopt if chunks are missing.
    std::expected<std::optional<Message>, HsChunkError> feed(HsChunkPacket chunk);

 private:
    struct Assembly {
        std::uint32_t total_len;
        std::uint16_t inner_payload_type;
        std::uint16_t chunk_count;
        std::size_t received = 0;
        std::map<std::uint32_t, Bytes> chunks{};  ///< by offset
    };
    static std::expected<Bytes, HsChunkError> join(const Assembly& assembly);

    std::size_t max_message_len_;
    std::map<std::uint32_t, Assembly> assemblies_;
};

}  // namespace quillomar::protocol
