#include "protocol/video/cursor.h"

#include <gtest/gtest.h>

namespace quillomar::protocol {
namespace {

std::string refusal(std::string_view text) { return "Err(Cursor(" + base::debug_text(text) + "))"; }

CursorShape shape(std::uint16_t width, std::uint16_t height) {
    return {7, 0, 0, width, height, Bytes(std::size_t{4} * width * height, 0x55)};
}

TEST(CursorShape, EqualPixelsAreSentAsRuns) {
    EXPECT_EQ(shape(1, 1).encode().value().size(), 17u + 5u);
    Bytes encoded = shape(256, 1).encode().value();
    EXPECT_EQ(Bytes(encoded.begin() + 17, encoded.end()),
              (Bytes{255, 0x55, 0x55, 0x55, 0x55, 1, 0x55, 0x55, 0x55, 0x55}));
    CursorShape largest = shape(256, 256);
    for (std::size_t i = 0; i < largest.rgba.size(); i += 3) largest.rgba[i] = static_cast<std::uint8_t>(i);
    EXPECT_EQ(CursorShape::decode(largest.encode().value()), largest);
}

TEST(CursorShape, WriterAndReaderRejectInvalidGeometry) {
    auto refused = [](std::uint16_t hotspot, std::uint16_t width, std::string_view text) {
        CursorShape wrong{7, hotspot, 0, width, 1, {}};
        EXPECT_EQ(base::debug(wrong.encode()), refusal(text));
        Bytes payload;
        base::ByteWriter(payload).u64(7).u16(hotspot).u16(0).u16(width).u16(1).u8(0);
        EXPECT_EQ(base::debug(CursorShape::decode(payload)), refusal(text));
    };
    refused(0, 0, "cursor shape dimensions");
    refused(0, 257, "cursor shape dimensions");
    refused(5, 5, "cursor hotspot");
    CursorShape short_pixels = shape(2, 2);
    short_pixels.rgba.pop_back();
    EXPECT_EQ(base::debug(short_pixels.encode()), refusal("cursor rgba length"));
}

TEST(CursorShape, RunsMustFillThePixelsExactly) {
    auto decode = [](std::uint8_t flags, const Bytes& runs) {
        Bytes payload;
        base::ByteWriter(payload).u64(7).u16(0).u16(0).u16(2).u16(2).u8(flags).bytes(runs);
        return CursorShape::decode(payload);
    };
    EXPECT_EQ(decode(1, {4, 1, 2, 3, 4}).value().rgba.size(), 16u);
    EXPECT_EQ(base::debug(decode(1, {5, 1, 2, 3, 4})), refusal("cursor rle overflow"));
    EXPECT_EQ(base::debug(decode(1, {3, 1, 2, 3, 4})), refusal("cursor rle length"));
    EXPECT_EQ(base::debug(decode(1, {})), refusal("cursor rle length"));
    EXPECT_EQ(base::debug(decode(1, {0, 1, 2, 3, 4})), refusal("cursor rle zero run"));
    EXPECT_EQ(base::debug(decode(1, {4, 1, 2, 3})), refusal("cursor rle truncated"));
    EXPECT_EQ(base::debug(decode(0, {0})), refusal("cursor shape reference length"));
    EXPECT_EQ(base::debug(CursorShape::decode(Bytes(16))), refusal("cursor shape length"));
}

TEST(CursorShapeChunk, ShapesAreSplitAndReassembled) {
    Bytes encoded(1025);
    encoded[1024] = 9;
    auto chunks = CursorShape::split_into_chunks(7, encoded).value();
    ASSERT_EQ(chunks.size(), 2u);
    EXPECT_EQ(chunks[1], (CursorShapeChunk{7, 1, 2, 1025, {9}}));
    // index, count, total
    EXPECT_EQ(chunks[1].encode().value(), (Bytes{0, 0, 0, 0, 0, 0, 0, 7, 0, 1, 0, 2, 0, 0, 4, 1, 9}));
    EXPECT_EQ(CursorShapeChunk::decode(chunks[1].encode().value()), chunks[1]);

    auto count = [](std::size_t length) { return CursorShape::split_into_chunks(7, Bytes(length)); };
    EXPECT_EQ(count(1024).value().size(), 1u);
    EXPECT_EQ(count(65536).value().size(), 64u);
    EXPECT_EQ(base::debug(count(65537)), refusal("cursor shape chunk count"));
    EXPECT_EQ(base::debug(count(327'681)), refusal("cursor shape chunk size"));
    EXPECT_EQ(base::debug(count(0)), refusal("cursor shape chunk size"));
}

TEST(CursorShapeChunk, RejectsChunksThatFitNoShape) {
    struct Case {
        CursorShapeChunk chunk;
        std::string_view text;
    };
    for (const Case& c :
         {Case{{7, 0, 65, 1, {1}}, "cursor chunk count"}, Case{{7, 2, 2, 1, {1}}, "cursor chunk index"},
          Case{{7, 0, 1, 327'681, {1}}, "cursor chunk total len"},
          Case{{7, 0, 1, 1, {1, 2}}, "cursor chunk data"}}) {
        EXPECT_EQ(base::debug(c.chunk.encode()), refusal(c.text));
    }
    EXPECT_EQ(base::debug(CursorShapeChunk::decode(Bytes(16))), refusal("cursor chunk length"));
    EXPECT_EQ(base::debug(CursorShapeChunk::decode(Bytes(17))), refusal("cursor chunk count"));
}

TEST(CursorPosition, IsEncodedInEightBytes) {
    CursorPosition position{1, 0xFFFFFFFF};
    EXPECT_EQ(CursorPosition::decode(position.encode()), position);
    EXPECT_EQ(base::debug(CursorPosition::decode(Bytes(9))), refusal("cursor position length"));
}

}  // namespace
}  // namespace quillomar::protocol
