#include "app/shell/video_textures.h"

#include <gtest/gtest.h>

namespace quillomar::shell {
namespace {

platform::PixelBuffer picture(std::uint8_t grey) {
    return {.bgra = std::make_shared<const Bytes>(Bytes(16, grey)), .width = 2, .height = 2};
}

TEST(VideoTexturesTest, KeepTheNewestFrameAndNotifyOnce) {
    int notifications = 0;
    const auto id = create_texture([&] { ++notifications; });
    EXPECT_EQ(take_newest(id).bgra, nullptr);

    const auto first = picture(1), second = picture(2);
    EXPECT_EQ(zq_vtex_present(id, &first), kTexturePresented);
    EXPECT_EQ(zq_vtex_present(id, &second), kTexturePresented);
    EXPECT_EQ(notifications, 1);
    EXPECT_EQ(take_newest(id).bgra, second.bgra);
    EXPECT_EQ(take_newest(id).bgra, second.bgra) << "the frame remains available for repainting";

    EXPECT_EQ(zq_vtex_present(id, &first), kTexturePresented);
    EXPECT_EQ(notifications, 2);

    dispose_texture(id);
    EXPECT_EQ(zq_vtex_present(id, &first), kTextureUnknown);
    EXPECT_EQ(first.bgra.use_count(), 1);
}

TEST(VideoTexturesTest, RejectInvalidFrames) {
    auto odd = picture(1);
    odd.width = 3;
    EXPECT_EQ(zq_vtex_present(-1, nullptr), kTextureNullPicture);
    EXPECT_EQ(zq_vtex_present(-1, &odd), kTextureInvalidPicture);
}

}  // namespace
}  // namespace quillomar::shell
