#include "protocol/video/cursor.h"

#include <algorithm>
#include <cstring>

namespace quillomar::protocol {
namespace {

using protocol_error::Cursor;

constexpr std::size_t kPositionLen = 8;
constexpr std::size_t kShapeHeaderLen = 17;
constexpr std::size_t kChunkHeaderLen = 16;
constexpr std::uint16_t kMaxSide = 256;
constexpr std::uint8_t kHasPixels = 0x01;
constexpr std::size_t kPixelLen = 4;
constexpr std::size_t kMaxRun = 255;

std::size_t pixel_bytes(const CursorShape& shape) {
    return std::size_t{shape.width} * shape.height * kPixelLen;
}

Outcome<ProtocolError> check_geometry(const CursorShape& shape) {
    if (shape.width < 1 || shape.width > kMaxSide || shape.height < 1 || shape.height > kMaxSide) {
        return fail(Cursor{"cursor shape dimensions"});
    }
    if (shape.hotspot_x >= shape.width || shape.hotspot_y >= shape.height)
        return fail(Cursor{"cursor hotspot"});
    return {};
}

/// Expands run-length encoded pixels: a count of up to 255, followed by the pixel.
std::expected<Bytes, ProtocolError> expand_runs(base::ByteReader& reader, std::size_t expected_len) {
    Bytes pixels;
    pixels.reserve(expected_len);
    while (reader.remaining() > 0) {
        std::size_t run = reader.u8();
        if (run == 0) return fail(Cursor{"cursor rle zero run"});
        if (reader.remaining() < kPixelLen) return fail(Cursor{"cursor rle truncated"});
        ByteView pixel = reader.take(kPixelLen);
        if (pixels.size() + run * kPixelLen > expected_len) return fail(Cursor{"cursor rle overflow"});
        for (; run > 0; --run) pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    }
    if (pixels.size() != expected_len) return fail(Cursor{"cursor rle length"});
    return pixels;
}

void write_runs(base::ByteWriter& writer, ByteView pixels) {
    while (!pixels.empty()) {
        ByteView pixel = pixels.first(kPixelLen);
        std::size_t run = 0;
        do {
            ++run;
            pixels = pixels.subspan(kPixelLen);
        } while (run < kMaxRun && !pixels.empty() &&
                 std::memcmp(pixels.data(), pixel.data(), kPixelLen) == 0);
        writer.u8(static_cast<std::uint8_t>(run)).bytes(pixel);
    }
}

}  // namespace

std::expected<CursorPosition, ProtocolError> CursorPosition::decode(ByteView payload) {
    if (payload.size() != kPositionLen) return fail(Cursor{"cursor position length"});
    base::ByteReader reader(payload);
    CursorPosition position;
    position.x = reader.u32();
    position.y = reader.u32();
    return position;
}

Bytes CursorPosition::encode() const {
    Bytes out;
    base::ByteWriter(out).u32(x).u32(y);
    return out;
}

std::expected<CursorShape, ProtocolError> CursorShape::decode(ByteView payload) {
    if (payload.size() < kShapeHeaderLen) return fail(Cursor{"cursor shape length"});
    base::ByteReader reader(payload);
    CursorShape shape;
    shape.shape_id = reader.u64();
    shape.hotspot_x = reader.u16();
    shape.hotspot_y = reader.u16();
    shape.width = reader.u16();
    shape.height = reader.u16();
    TRY_DO(check_geometry(shape));
    if ((reader.u8() & kHasPixels) == 0) {
        if (reader.remaining() > 0) return fail(Cursor{"cursor shape reference length"});
        return shape;
    }
    TRY(shape.rgba, expand_runs(reader, pixel_bytes(shape)));
    return shape;
}

std::expected<Bytes, ProtocolError> CursorShape::encode() const {
    TRY_DO(check_geometry(*this));
    if (!rgba.empty() && rgba.size() != pixel_bytes(*this)) return fail(Cursor{"cursor rgba length"});
    Bytes out;
    base::ByteWriter writer(out);
    writer.u64(shape_id).u16(hotspot_x).u16(hotspot_y).u16(width).u16(height);
    writer.u8(rgba.empty() ? 0 : kHasPixels);
    write_runs(writer, rgba);
    return out;
}

Outcome<ProtocolError> CursorShapeChunk::validate() const {
    if (chunk_count < 1 || chunk_count > kMaxCount) return fail(Cursor{"cursor chunk count"});
    if (chunk_index >= chunk_count) return fail(Cursor{"cursor chunk index"});
    if (total_bytes < 1 || total_bytes > kMaxTotalBytes) return fail(Cursor{"cursor chunk total len"});
    if (data.empty() || data.size() > total_bytes) return fail(Cursor{"cursor chunk data"});
    return {};
}

std::expected<CursorShapeChunk, ProtocolError> CursorShapeChunk::decode(ByteView payload) {
    if (payload.size() <= kChunkHeaderLen) return fail(Cursor{"cursor chunk length"});
    base::ByteReader reader(payload);
    CursorShapeChunk chunk;
    chunk.shape_id = reader.u64();
    chunk.chunk_index = reader.u16();
    chunk.chunk_count = reader.u16();
    chunk.total_bytes = reader.u32();
    ByteView data = reader.rest();
    chunk.data.assign(data.begin(), data.end());
    TRY_DO(chunk.validate());
    return chunk;
}

std::expected<Bytes, ProtocolError> CursorShapeChunk::encode() const {
    TRY_DO(validate());
    Bytes out;
    out.reserve(kChunkHeaderLen + data.size());
    base::ByteWriter(out).u64(shape_id).u16(chunk_index).u16(chunk_count).u32(total_bytes).bytes(data);
    return out;
}

std::expected<std::vector<CursorShapeChunk>, ProtocolError> CursorShape::split_into_chunks(
    std::uint64_t shape_id, ByteView encoded_shape) {
    std::size_t total = encoded_shape.size();
    if (total == 0 || total > CursorShapeChunk::kMaxTotalBytes)
        return fail(Cursor{"cursor shape chunk size"});
    std::size_t count = (total + CursorShapeChunk::kMaxData - 1) / CursorShapeChunk::kMaxData;
    if (count > CursorShapeChunk::kMaxCount) return fail(Cursor{"cursor shape chunk count"});

    std::vector<CursorShapeChunk> chunks(count);
    for (std::size_t index = 0; index < count; ++index) {
        ByteView rest = encoded_shape.subspan(index * CursorShapeChunk::kMaxData);
        ByteView data = rest.first(std::min(rest.size(), CursorShapeChunk::kMaxData));
        chunks[index] = {shape_id, static_cast<std::uint16_t>(index), static_cast<std::uint16_t>(count),
                         static_cast<std::uint32_t>(total), to_bytes(data)};
    }
    return chunks;
}

}  // namespace quillomar::protocol
