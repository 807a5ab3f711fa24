#pragma once

#include <cstdint>
#include <expected>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "protocol/error.h"

namespace quillomar::protocol {

/// The position of the host's pointer.
struct CursorPosition {
    std::uint32_t x = 0;
    std::uint32_t y = 0;

    static std::expected<CursorPosition, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(CursorPosition, x, y)
};

struct CursorShapeChunk;

/// The shape of the host's pointer. Without pixels, it refers to a shape that was sent before.
struct CursorShape {
    std::uint64_t shape_id = 0;
    std::uint16_t hotspot_x = 0;
    std::uint16_t hotspot_y = 0;
    std::uint16_t width = 0;  ///< 1 to 256
    std::uint16_t height = 0;
    Bytes rgba;  ///< width * height * 4 bytes, or empty

    static std::expected<CursorShape, ProtocolError> decode(ByteView payload);
    std::expected<Bytes, ProtocolError> encode() const;
    /// Splits an encoded shape, because it rarely fits into one packet.
    static std::expected<std::vector<CursorShapeChunk>, ProtocolError> split_into_chunks(
        std::uint64_t shape_id, ByteView encoded_shape);
    DEBUG_FIELDS(CursorShape, shape_id, hotspot_x, hotspot_y, width, height, rgba)
};

/// A chunk of an encoded CursorShape.
struct CursorShapeChunk {
    static constexpr std::size_t kMaxData = 1024;
    static constexpr std::size_t kMaxCount = 64;
    static constexpr std::size_t kMaxTotalBytes = 327'680;

    std::uint64_t shape_id = 0;
    std::uint16_t chunk_index = 0;
    std::uint16_t chunk_count = 0;
    std::uint32_t total_bytes = 0;
    Bytes data;

    Outcome<ProtocolError> validate() const;

    static std::expected<CursorShapeChunk, ProtocolError> decode(ByteView payload);
    std::expected<Bytes, ProtocolError> encode() const;
    DEBUG_FIELDS(CursorShapeChunk, shape_id, chunk_index, chunk_count, total_bytes, data)
};

}  // namespace quillomar::protocol
