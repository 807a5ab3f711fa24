#include <gmock/gmock.h>

#include <random>

#include "codec/access_units.h"
#include "codec/testing/desktop_scene.h"
#include "codec/video_decoder.h"
#include "codec/video_encoder.h"

namespace quillomar::codec {
namespace {

using testing::Activity;
using testing::DesktopScene;

std::unique_ptr<VideoEncoder> encoder(VideoCodec codec, std::uint32_t width = 320) {
    return create_encoder({.width = width,
                           .height = 240,
                           .settings = encoder_settings_for(width, 240, 1),
                           .codec = codec})
        .value();
}

Bytes encoded(VideoEncoder& encoder, const platform::CapturedFrame& frame) {
    encoder.encode(frame).value();
    return encoder.collect().value().value().data;
}

TEST(H26xCodecs, EveryFrameStartsWithTheParameterSets) {
    for (auto [codec, sets] : {std::pair(VideoCodec::H264, 2U), std::pair(VideoCodec::H265, 3U)}) {
        auto encoder = codec::encoder(codec);
        DesktopScene scene(320, 240, Activity::Video);
        for (int i = 0; i < 5; ++i) {
            const Bytes frame = encoded(*encoder, scene.next());
            const auto unit = AccessUnit::parse(codec, frame);
            ASSERT_EQ(unit.parameter_sets.size(), sets) << i;
            EXPECT_EQ(unit.parameter_sets.front().data(), frame.data() + 4);
            EXPECT_EQ(unit.slices.empty(), false);
            EXPECT_EQ(unit.keyframe, i == 0);
        }
    }
}

TEST(H26xCodecs, LimitsParameterChangesOnlyInStreamsWithoutVideoFrames) {
    for (VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        std::vector<Bytes> frames;  // encoded in advance, because encoding may be slow
        const auto width = [](std::size_t i) { return 320 + 16 * static_cast<std::uint32_t>(i); };
        while (frames.size() < 16) {
            DesktopScene scene(width(frames.size()), 240, Activity::Video);
            frames.push_back(encoded(*encoder(codec, width(frames.size())), scene.next()));
        }
        auto decoder = create_decoder(codec).value();
        int refused = 0;
        for (std::size_t i = 0; i < frames.size(); ++i) {
            const Bytes& frame = frames[i];
            if (i < 8) {
                const auto shown = decoder->decode(frame);
                ASSERT_TRUE(shown) << i;
                EXPECT_EQ(shown->value().width, width(i));
                continue;
            }
            const auto last_set = AccessUnit::parse(codec, frame).parameter_sets.back();
            const auto nothing = decoder->decode({frame.data(), last_set.data() + last_set.size()});
            EXPECT_TRUE(nothing ? !nothing->has_value() : is_bind_refusal(nothing.error()));
            refused += nothing ? 0 : 1;
        }
        EXPECT_EQ(refused, 2);
    }
}

TEST(H26xCodecs, ConsecutiveH264KeyframesHaveDifferentIdsAndTheFirstIsFast) {
    EncoderSettings settings = encoder_settings_for(1280, 720, 0.67F);
    settings.max_quantizer = 56;
    settings.max_frame_bytes = 25'000;  // less than the first attempt produces
    auto encoder =
        create_encoder({.width = 1280, .height = 720, .settings = settings, .codec = VideoCodec::H264})
            .value();
    DesktopScene scene(1280, 720, Activity::Still);
    // First bit of idr_pic_id, which follows first_mb_in_slice, slice_type, pic_parameter_set_id and
    // frame_num
    std::vector<int> numbers;
    for (int i = 0; i < 4; ++i) {
        encoder->request_keyframe();
        const Bytes frame = encoded(*encoder, scene.next());
        numbers.push_back(AccessUnit::parse(VideoCodec::H264, frame).slices.front()[2] >> 2 & 1);
    }
    // The first attempt has a 1 here. So the first keyframe took two attempts, and the others took three.
    EXPECT_EQ(numbers, std::vector({0, 1, 0, 1}));
}

/// A new page is coarse at first on a slow network. Text that the user types on it must be readable anyway.
TEST(H26xCodecs, ALetterIsSharpOnAPageThatIsStillCoarse) {
    constexpr std::uint32_t kWidth = 1280, kHeight = 720, kX = 700, kY = 600, kLetter = 10;
    EncoderSettings settings = encoder_settings_for(kWidth, kHeight, 1);
    settings.target_bitrate_kbps = settings.full_bitrate_kbps = 300;
    settings.max_quantizer = 56;
    settings.max_frame_bytes = 3000;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        auto encoder =
            create_encoder({.width = kWidth, .height = kHeight, .settings = settings, .codec = codec})
                .value();
        auto decoder = create_decoder(codec).value();
        std::mt19937 random;
        Bytes page(std::size_t{4} * kWidth * kHeight);
        const auto write_letter = [&](std::uint32_t left, std::uint32_t top) {
            for (std::uint32_t i = 0; i < kLetter * kLetter; ++i) {
                const std::size_t at = 4 * ((top + i / kLetter) * kWidth + left + i % kLetter);
                std::fill_n(page.begin() + std::ptrdiff_t(at), 3, random() % 2 ? 220 : 30);
            }
        };
        platform::CapturedFrame frame;
        frame.width = kWidth;
        frame.height = kHeight;
        Bytes shown;
        const auto show = [&] {
            frame.pixels = std::make_shared<const Bytes>(page);
            frame.captured_at_us += 4'000'000;
            encoder->request_frame();
            shown = *decoder->decode(encoded(*encoder, frame)).value().value().bgra;
        };
        const auto error_of_letter = [&] {
            int error = 0;
            for (std::uint32_t i = 0; i < kLetter * kLetter; ++i) {
                const std::size_t at = 4 * ((kY + i / kLetter) * kWidth + kX + i % kLetter);
                error += std::abs(page[at] - shown[at]);
            }
            return error / static_cast<int>(kLetter * kLetter);
        };
        for (std::uint32_t y = 0; y + kLetter < kHeight; y += kLetter + 2) {
            for (std::uint32_t x = 0; x + kLetter < kWidth; x += kLetter + 2) write_letter(x, y);
        }
        show();
        EXPECT_GT(error_of_letter(), 40);
        show();
        write_letter(kX, kY);
        show();
        EXPECT_LT(error_of_letter(), 40) << base::enumerator_name(codec);
    }
}

}  // namespace
}  // namespace quillomar::codec
