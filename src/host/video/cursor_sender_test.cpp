#include "host/video/cursor_sender.h"

#include "host/desktop/mock_backend.h"
#include "host/session/testing/memory_session.h"

namespace quillomar::host {
namespace {

using namespace protocol;
using platform::PointerPicture;

class Desktop : public MockBackend {
 public:
    std::shared_ptr<const PointerPicture> pointer_picture() override { return picture; }

    /// Shows an image whose pixels are all different, so that it takes several chunks.
    void show(std::uint16_t width, std::uint16_t height) {
        PointerPicture shown{width, height, 1, 0, Bytes(std::size_t{4} * width * height)};
        for (std::size_t i = 0; i < shown.rgba.size(); ++i)
            shown.rgba[i] = static_cast<std::uint8_t>(i / 4 + i);
        picture = std::make_shared<const PointerPicture>(std::move(shown));
    }

    std::shared_ptr<const PointerPicture> picture;
};

class CursorSenderTest : public ::testing::Test {
 protected:
    /// Returns what is sent for a captured frame of 200x100 pixels that is encoded with 100x100 pixels.
    std::vector<Frame> update(std::optional<std::pair<std::int32_t, std::int32_t>> position = {}) {
        const CapturedFrame frame{.pixels = nullptr,
                                  .width = 200,
                                  .height = 100,
                                  .captured_at_us = 77,
                                  .dirty_rects = {},
                                  .cursor_position = position};
        const bool changed = sender.update(session.link, desktop, frame, {100, 100}).value();
        auto sent = session.sent();
        EXPECT_EQ(changed, !sent.empty());
        return sent;
    }

    testing::MemorySession session;
    Desktop desktop;
    CursorSender sender;
};

TEST_F(CursorSenderTest, SendsEachCursorImageOnceAndEachChunkTwice) {
    desktop.show(32, 20);
    const auto frames = update();
    ASSERT_EQ(frames.size(), 8U);
    Bytes encoded;
    for (std::size_t i = 0; i < frames.size(); i += 2) {
        EXPECT_EQ(frames[i].payload_type, PayloadType::ControlCursorShapeChunk);
        EXPECT_EQ(frames[i].timestamp_us, 77U);
        EXPECT_EQ(frames[i].payload, frames[i + 1].payload);
        base::ByteWriter(encoded).bytes(CursorShapeChunk::decode(frames[i].payload).value().data);
    }
    const CursorShape shape = CursorShape::decode(encoded).value();
    EXPECT_EQ(shape.shape_id, cursor_id(*desktop.picture));
    EXPECT_EQ(shape.rgba, desktop.picture->rgba);
    EXPECT_EQ(shape.hotspot_x, 1);

    EXPECT_TRUE(update().empty());
    desktop.show(32, 20);
    EXPECT_TRUE(update().empty()) << "another image object with the same content";
    desktop.show(32, 21);
    EXPECT_FALSE(update().empty());
}

TEST_F(CursorSenderTest, SkipsOversizedCursorImages) {
    desktop.show(257, 20);
    EXPECT_EQ(update(std::pair(1, 1)).size(), 1U) << "only the position is sent";
}

TEST_F(CursorSenderTest, ScalesThePositionToTheVideoFrame) {
    const auto frames = update(std::pair(101, 99));
    ASSERT_EQ(frames.size(), 1U);
    EXPECT_EQ(frames[0].timestamp_us, 77U);
    EXPECT_EQ(CursorPosition::decode(frames[0].payload), (CursorPosition{50, 99}));
    EXPECT_TRUE(update(std::pair(101, 99)).empty());
    EXPECT_EQ(update(std::pair(102, 99)).size(), 1U);
    sender.repeat_position();
    EXPECT_EQ(update(std::pair(102, 99)).size(), 1U);
}

// The expected values were calculated with an independent implementation of the hash.
TEST(CursorId, CoversSizeHotspotAndPixels) {
    PointerPicture picture{3, 2, 1, 0, {}};
    for (int i = 0; i < 6; ++i) base::ByteWriter(picture.rgba).u32(0x01020304);
    EXPECT_EQ(cursor_id(picture), 0x515b19df2aea6a92);
}

}  // namespace
}  // namespace quillomar::host
