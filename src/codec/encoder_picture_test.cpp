#include "codec/encoder_picture.h"

#include <gmock/gmock.h>

#include "codec/colour.h"

namespace quillomar::codec {
namespace {

// Slightly more than two blocks wide and one block high
constexpr std::uint32_t kWidth = 34;
constexpr std::uint32_t kHeight = 18;

platform::CapturedFrame frame(Bytes pixels) {
    return {.pixels = std::make_shared<const Bytes>(std::move(pixels)),
            .width = kWidth,
            .height = kHeight,
            .dirty_rects = {},
            .cursor_position = {}};
}

std::vector<int> map(UnfinishedBlocks& blocks) {
    return {blocks.map(), blocks.map() + blocks.rows() * blocks.columns()};
}

TEST(EncoderPicture, TracksChangedBlocks) {
    for (bool full_chroma : {false, true}) {
        EncoderPicture picture(kWidth, kHeight, full_chroma);
        Bytes pixels(std::size_t{4} * kWidth * kHeight, 50);
        picture.take(frame(pixels)).value();
        EXPECT_TRUE(picture.unfinished().all());
        while (!picture.unfinished().all_finished()) picture.unfinished().encoded(20);

        pixels[4 * (17 * kWidth + 33)] = 200;  // last pixel
        pixels[4 * (3 * kWidth + 16)] = 200;   // first pixel of the second block
        picture.take(frame(pixels)).value();
        EXPECT_THAT(map(picture.unfinished()), ::testing::ElementsAre(0, 1, 0, 0, 0, 1));

        Bytes whole(full_chroma ? i444_size(kWidth, kHeight) : i420_size(kWidth, kHeight));
        (full_chroma ? bgra_to_i444 : bgra_to_i420)(pixels.data(), kWidth, kHeight, {0, 0, kWidth, kHeight},
                                                    whole.data());
        EXPECT_EQ(Bytes(picture.planes(), picture.planes() + whole.size()), whole);
    }
}

TEST(EncoderPicture, ComparesOnlyTheDirtyRectsOfTheCapture) {
    EncoderPicture picture(kWidth, kHeight, false);
    const Bytes grey(std::size_t{4} * kWidth * kHeight, 50);
    const auto first = frame(grey);
    picture.take(first).value();
    while (!picture.unfinished().all_finished()) picture.unfinished().encoded(20);

    Bytes pixels = grey;
    for (const std::size_t pixel : {0UL, 3 * kWidth + 17UL, 17 * kWidth + 33UL}) pixels[4 * pixel] = 200;
    auto second = frame(pixels);
    second.dirty_rects = {{.x = 16, .y = 2, .width = 3, .height = 2},
                          {.x = 33, .y = 17, .width = 1, .height = 1}};
    second.changed_from = first.pixels.get();
    picture.take(second).value();
    EXPECT_THAT(map(picture.unfinished()), ::testing::ElementsAre(0, 1, 0, 0, 0, 1));

    pixels = grey;
    pixels[0] = 200;
    auto third = frame(pixels);  // a frame in between was lost, so the list of changes is incomplete
    third.dirty_rects.emplace();
    picture.take(third).value();
    EXPECT_THAT(map(picture.unfinished()), ::testing::ElementsAre(1, 1, 0, 0, 0, 1));
    Bytes whole(i420_size(kWidth, kHeight));
    bgra_to_i420(pixels.data(), kWidth, kHeight, {0, 0, kWidth, kHeight}, whole.data());
    EXPECT_EQ(Bytes(picture.planes(), picture.planes() + whole.size()), whole);
}

}  // namespace
}  // namespace quillomar::codec
