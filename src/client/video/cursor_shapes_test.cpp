#include "client/video/cursor_shapes.h"

#include <gtest/gtest.h>

namespace quillomar::client {
namespace {

using protocol::CursorShape;
using protocol::CursorShapeChunk;

/// Returns a shape that consists of one pixel of this colour.
CursorShape shape(std::uint64_t id, std::uint8_t colour = 1) {
    return {.shape_id = id, .width = 1, .height = 1, .rgba = Bytes(4, colour)};
}
CursorShape by_name(std::uint64_t id) { return {.shape_id = id, .width = 1, .height = 1, .rgba = {}}; }

struct Cursors : ::testing::Test {
    CursorShapes cursors;

    void receive(const CursorShape& one) { cursors.on_shape(one.encode().value()); }
    std::optional<std::uint64_t> shown() const {
        return cursors.shape() ? std::optional(cursors.shape()->shape_id) : std::nullopt;
    }
    /// Handles one of the two chunks of a shape.
    void take_half(const CursorShape& one, std::uint16_t index, std::uint32_t extra_length = 0) {
        const Bytes whole = one.encode().value();
        const auto middle = whole.begin() + 8;
        const CursorShapeChunk chunk{one.shape_id, index, 2,
                                     static_cast<std::uint32_t>(whole.size()) + extra_length,
                                     index == 0 ? Bytes(whole.begin(), middle) : Bytes(middle, whole.end())};
        cursors.on_shape_chunk(chunk.encode().value());
    }
};

TEST_F(Cursors, TrackThePointerPosition) {
    cursors.on_position(protocol::CursorPosition{10, 20}.encode());
    EXPECT_EQ(cursors.position(), (protocol::CursorPosition{10, 20}));
    cursors.on_position(Bytes(7));
    EXPECT_FALSE(cursors.position());
}

TEST_F(Cursors, CacheTheMostRecentlyUsedShapes) {
    for (std::uint64_t id = 1; id <= 128; ++id) receive(shape(id));
    receive(by_name(1));
    EXPECT_EQ(shown(), 1u);
    EXPECT_EQ(cursors.shape()->rgba.size(), 4u);
    receive(shape(200));
    receive(by_name(2));
    EXPECT_EQ(shown(), std::nullopt) << "shape 2 was the least recently used";
    receive(by_name(1));
    EXPECT_EQ(shown(), 1u);
    receive(shape(1, 9));
    receive(by_name(1));
    EXPECT_EQ(cursors.shape()->rgba, Bytes(4, 9));
}

TEST_F(Cursors, AssembleShapesFromChunks) {
    take_half(shape(1), 1);
    EXPECT_EQ(shown(), std::nullopt);
    take_half(shape(1), 0);
    EXPECT_EQ(shown(), 1u);

    take_half(shape(2), 0, 1);
    take_half(shape(2), 1, 1);
    EXPECT_EQ(shown(), 1u) << "shape 2 is shorter than announced";

    for (std::uint64_t id = 11; id <= 15; ++id) take_half(shape(id), 0);
    for (std::uint64_t id = 12; id <= 15; ++id) {
        take_half(shape(id), 1);
        EXPECT_EQ(shown(), id);
    }
    take_half(shape(11), 1);
    EXPECT_EQ(shown(), 15u) << "the first half of shape 11 was evicted";
}

}  // namespace
}  // namespace quillomar::client
