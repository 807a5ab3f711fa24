#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "codec/testing/desktop_scene.h"
#include "codec/video_decoder.h"
#include "codec/video_encoder.h"

namespace quillomar::codec {
namespace {

using platform::CapturedFrame;
using platform::PixelFormat;
using testing::Activity;
using testing::DesktopScene;

constexpr std::uint32_t kWidth = 320;
constexpr std::uint32_t kHeight = 240;

EncoderConfig config(VideoCodec codec = VideoCodec::Vp9) {
    return {.width = kWidth,
            .height = kHeight,
            .settings = encoder_settings_for(kWidth, kHeight, 1.0F),
            .codec = codec};
}

/// Tests that apply to all codecs.
class EveryCodec : public ::testing::TestWithParam<VideoCodec> {};
INSTANTIATE_TEST_SUITE_P(VideoCodecs, EveryCodec,
                         ::testing::Values(VideoCodec::Vp9, VideoCodec::Vp8, VideoCodec::H264,
                                           VideoCodec::H265),
                         [](const auto& codec) { return std::string(base::enumerator_name(codec.param)); });

EncodedFrame encoded(VideoEncoder& encoder, const CapturedFrame& frame) {
    encoder.encode(frame).value();
    return encoder.collect().value().value();
}

/// Returns the mean colour difference in the worst square of 16 x 16 pixels, so that even a single missing
/// letter is noticed.
double difference(const DecodedFrame& shown, const CapturedFrame& frame) {
    EXPECT_EQ(std::pair(shown.width, shown.height), std::pair(frame.width, frame.height));
    std::vector<double> sums(std::size_t{frame.width / 16} * (frame.height / 16));
    for (std::size_t i = 0; i < frame.pixels->size(); ++i) {
        const std::size_t block = i / 4 / frame.width / 16 * (frame.width / 16) + i / 4 % frame.width / 16;
        sums[block] += std::abs((*shown.bgra)[i] - (*frame.pixels)[i]) / (16.0 * 16 * 4);
    }
    return std::ranges::max(sums);
}

TEST_P(EveryCodec, PreservesTheImage) {
    EncoderConfig full_chroma = config(GetParam());
    full_chroma.full_chroma = true;
    for (const EncoderConfig& wanted : {config(GetParam()), full_chroma}) {
        if (wanted.full_chroma && wanted.codec != VideoCodec::Vp9) continue;
        auto encoder = create_encoder(wanted).value();
        auto decoder = create_decoder(wanted.codec).value();
        DesktopScene scene(kWidth, kHeight, Activity::Typing);
        CapturedFrame frame;
        std::optional<DecodedFrame> shown;
        for (int i = 0; i < 120; ++i) {
            if (i % 40 < 10) frame = scene.next();  // ten frames of typing, then a pause
            const EncodedFrame sent = encoded(*encoder, frame);
            EXPECT_EQ(sent.captured_at_us, frame.captured_at_us);
            EXPECT_EQ(sent.keyframe, i == 0);
            if (!sent.data.empty()) shown = decoder->decode(sent.data).value();
            ASSERT_TRUE(shown) << encoder->describe() << " " << i;
            if (i % 10 != 9) continue;
            EXPECT_LT(difference(*shown, frame), i % 40 < 30 ? 25 : 12) << encoder->describe() << " " << i;
        }
    }
}

TEST_P(EveryCodec, AcceptsPlanarFramesInBothLayouts) {
    // All Y samples are grey. U and V have one value each.
    const std::size_t pixels = std::size_t{kWidth} * kHeight;
    Bytes planar(pixels, 120);
    planar.resize(pixels + pixels / 4, 90);
    planar.resize(pixels + pixels / 2, 180);
    Bytes paired(pixels, 120);
    while (paired.size() < planar.size()) paired.insert(paired.end(), {90, 180});

    for (bool full_chroma : {false, true}) {
        EncoderConfig wanted = config(GetParam());
        wanted.full_chroma = full_chroma;
        if (full_chroma && wanted.codec != VideoCodec::Vp9) continue;
        auto encoder = create_encoder(wanted).value();
        auto decoder = create_decoder(wanted.codec).value();
        for (const auto& [format, bytes] :
             {std::pair(PixelFormat::Yuv420p, planar), std::pair(PixelFormat::Nv12, paired)}) {
            const CapturedFrame frame{.pixels = std::make_shared<const Bytes>(bytes),
                                      .width = kWidth,
                                      .height = kHeight,
                                      .format = format,
                                      .dirty_rects = {},
                                      .cursor_position = {}};
            const auto shown = decoder->decode(encoded(*encoder, frame).data).value().value();
            const int tolerance = GetParam() == VideoCodec::Vp8 ? 6 : 4;
            constexpr int kExpected[] = {45, 94, 204, 255};
            for (int i = 0; i < 4; ++i) {
                EXPECT_NEAR((*shown.bgra)[i], kExpected[i], tolerance) << i;
            }
        }
    }
}

TEST_P(EveryCodec, ProducesKeyframesOnRequest) {
    auto encoder = create_encoder(config(GetParam())).value();
    DesktopScene scene(kWidth, kHeight, Activity::Still);
    std::vector<int> keyframes;
    for (int i = 0; i < 50; ++i) {
        if (i == 3 || i == 45) encoder->request_keyframe();
        if (encoded(*encoder, scene.next()).keyframe) keyframes.push_back(i);
    }
    EXPECT_THAT(keyframes, ::testing::ElementsAre(0, 3, 45));
}

TEST_P(EveryCodec, SendsNothingOnceAStillImageIsSharp) {
    auto encoder = create_encoder(config(GetParam())).value();
    auto decoder = create_decoder(GetParam()).value();
    DesktopScene scene(kWidth, kHeight, Activity::Still);
    const CapturedFrame still = scene.next();
    std::optional<DecodedFrame> shown;
    int left_out = 0;
    for (int i = 0; i < 100; ++i) {
        const Bytes data = encoded(*encoder, still).data;
        left_out += data.empty() ? 1 : 0;
        if (!data.empty()) shown = decoder->decode(data).value();
    }
    EXPECT_GT(left_out, 50);
    EXPECT_LT(difference(*shown, still), 12);

    encoder->request_frame();
    EXPECT_TRUE(decoder->decode(encoded(*encoder, still).data).value());
    EXPECT_TRUE(encoded(*encoder, still).data.empty());

    // The first change is sent immediately.
    DesktopScene moving(kWidth, kHeight, Activity::Video);
    moving.next();
    const CapturedFrame changed = moving.next();
    const Bytes data = encoded(*encoder, changed).data;
    ASSERT_FALSE(data.empty());
    EXPECT_LT(difference(decoder->decode(data).value().value(), changed), 40);
}

/// Small frames sharpen the picture one part at a time. A part must not be treated as sharp only because
/// another one is.
TEST_P(EveryCodec, StillImageGetsSharpAtALowBitrate) {
    EncoderConfig wanted = config(GetParam());
    wanted.settings.max_quantizer = 56;
    wanted.settings.max_frame_bytes = 1000;
    auto encoder = create_encoder(wanted).value();
    auto decoder = create_decoder(GetParam()).value();
    const CapturedFrame still = DesktopScene(kWidth, kHeight, Activity::Still).next();
    std::optional<DecodedFrame> shown;
    for (int i = 0; i < 100; ++i) {
        const Bytes data = encoded(*encoder, still).data;
        if (!data.empty()) shown = decoder->decode(data).value();
    }
    EXPECT_LT(difference(*shown, still), 3);
}

TEST_P(EveryCodec, RefusesUnsupportedConfigurations) {
    using namespace codec_error;
    auto error = [](auto change) {
        EncoderConfig changed = config(GetParam());
        change(changed);
        auto encoder = create_encoder(changed);
        return encoder ? "none" : base::debug(encoder.error());
    };
    EXPECT_EQ(error([](auto& c) { c.width = 14; }), "InvalidDimensions { width: 14, height: 240 }");
    EXPECT_EQ(error([](auto& c) { c.width = 321; }), "InvalidDimensions { width: 321, height: 240 }");
    EXPECT_EQ(error([](auto& c) { c.height = 7682; }), "InvalidDimensions { width: 320, height: 7682 }");
    EXPECT_EQ(error([](auto& c) { c.width = c.height = 16; }), "none");
    EXPECT_EQ(error([](auto& c) { c.settings.target_bitrate_kbps = 0; }),
              R"(InvalidConfig { what: "target_bitrate_kbps must be > 0" })");
    EXPECT_EQ(error([](auto& c) { c.settings.quality_milli = 2001; }),
              R"(InvalidConfig { what: "quality_ratio out of range" })");
    EXPECT_EQ(error([](auto& c) { c.max_frame_rate = 0; }),
              R"(InvalidConfig { what: "max_frame_rate must be > 0" })");
}

TEST_P(EveryCodec, ChangesTheBitrateWhileRunningWithinLimits) {
    auto encoder = create_encoder(config(GetParam())).value();
    EncoderSettings settings = encoder_settings_for(kWidth, kHeight, 0.5F);
    settings.max_quantizer = 56;
    EXPECT_TRUE(encoder->set_rate_control(settings));
    const codec_error::InvalidConfig out_of_range{"quantizer bounds out of range"};
    for (auto [min, max] : {std::pair(4U, 57U), std::pair(4U, 34U), std::pair(21U, 40U)}) {
        settings.min_quantizer = min;
        settings.max_quantizer = max;
        EXPECT_EQ(encoder->set_rate_control(settings).error(), CodecError(out_of_range));
    }
    EXPECT_FALSE(encoded(*encoder, DesktopScene(kWidth, kHeight, Activity::Still).next()).data.empty());
}

TEST_P(EveryCodec, RefusesAFrameOfAnotherSizeAndAcceptsTheNextOne) {
    auto encoder = create_encoder(config(GetParam())).value();
    EXPECT_EQ(base::debug(encoder->encode(DesktopScene(336, 240, Activity::Still).next()).error()),
              "DimensionsChanged { configured_width: 320, configured_height: 240, actual_width: 336, "
              "actual_height: 240 }");
    CapturedFrame frame = DesktopScene(kWidth, kHeight, Activity::Still).next();
    frame.format = PixelFormat::Nv12;
    EXPECT_EQ(base::debug(encoder->encode(frame).error()),
              "PixelBufferSizeMismatch { expected: 115200, actual: 307200 }");
    EXPECT_EQ(encoder->collect().value(), std::nullopt);
    frame.format = PixelFormat::Bgra8;
    EXPECT_TRUE(encoded(*encoder, frame).keyframe);
}

TEST_P(EveryCodec, SurvivesInvalidFrames) {
    auto encoder = create_encoder(config(GetParam())).value();
    auto decoder = create_decoder(GetParam()).value();
    EXPECT_EQ(decoder->decode({}).value(), std::nullopt);
    EXPECT_EQ(message(decoder->decode(Bytes(8'388'609)).error()),
              "encoded VP9 chunk too large: max 8388608, got 8388609");
    EXPECT_FALSE(decoder->decode(Bytes(100, 0xFF)).value_or(std::nullopt));

    std::mt19937 random(1);
    DesktopScene scene(kWidth, kHeight, Activity::Video);
    for (int i = 0; i < 45; ++i) {
        Bytes frame = encoded(*encoder, scene.next()).data;
        for (int damage = 0; damage < i % 4 && !frame.empty(); ++damage) {
            frame[random() % frame.size()] = static_cast<std::uint8_t>(random());
        }
        if (i % 10 == 9) frame.resize(frame.size() / 2);
        (void)decoder->decode(frame);
    }

    encoder->request_keyframe();
    const CapturedFrame frame = scene.next();
    EXPECT_LT(difference(decoder->decode(encoded(*encoder, frame).data).value().value(), frame), 40);
}

/// Creates a dark page that is full of coloured words up to its edges.
CapturedFrame coloured_page(std::uint32_t width, std::uint32_t height) {
    constexpr std::uint8_t kPaper = 30, kWords[][3] = {{214, 156, 86}, {120, 145, 206}, {85, 153, 106}};
    auto pixels = std::make_shared<Bytes>(std::size_t{4} * width * height, 255);
    for (std::uint32_t y = 0; y < height; ++y) {
        for (std::uint32_t x = 0; x < width; ++x) {
            const bool ink = y % 18 < 9 && (x / 2 * 7919 + y / 3 * 104'729) % 13 < 6;
            for (std::uint32_t part = 0; part < 3; ++part)
                (*pixels)[4 * (y * width + x) + part] = ink ? kWords[(x / 48 + y / 18) % 3][part] : kPaper;
        }
    }
    return {.pixels = pixels, .width = width, .height = height, .dirty_rects = {}, .cursor_position = {}};
}

TEST(H26x, BlocksAcrossTheFrameEdgeKeepTheirColours) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        EncoderConfig wanted{
            .width = 322, .height = 240, .settings = encoder_settings_for(322, 240, 1.0F), .codec = codec};
        wanted.settings.max_quantizer = 56;
        wanted.settings.max_frame_bytes = 300;
        auto encoder = create_encoder(wanted).value();
        auto decoder = create_decoder(codec).value();
        CapturedFrame page = coloured_page(wanted.width, wanted.height);
        std::optional<DecodedFrame> shown;
        for (int i = 0; i < 400; ++i) {
            page.captured_at_us += 33'000;
            const Bytes data = encoded(*encoder, page).data;
            if (!data.empty()) shown = decoder->decode(data).value();
        }
        std::array<double, 15> differences{};  // per block, in the last two columns of pixels
        for (std::size_t row = 0; row < wanted.height; ++row) {
            for (std::size_t at = 4 * (row + 1) * wanted.width - 8; at < 4 * (row + 1) * wanted.width; ++at)
                differences[row / 16] += std::abs((*shown->bgra)[at] - (*page.pixels)[at]) / (16.0 * 8);
        }
        EXPECT_LT(std::ranges::max(differences), 12) << base::enumerator_name(codec);
    }
}

TEST(H26x, DropsNoFramesWhileTextIsScrolled) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        const EncoderConfig wanted{
            .width = 1280, .height = 720, .settings = encoder_settings_for(1280, 720, 2.0F), .codec = codec};
        auto encoder = create_encoder(wanted).value();
        DesktopScene scene(wanted.width, wanted.height, Activity::FastScrolling);
        int left_out = 0;
        for (int i = 0; i < 45; ++i) {
            const bool has_frame = !encoded(*encoder, scene.next()).data.empty();
            left_out += i >= 30 && !has_frame ? 1 : 0;  // the first second is affected by the large keyframe
        }
        EXPECT_EQ(left_out, 0) << base::enumerator_name(codec);
    }
}

TEST(H26x, FirstKeyframeFullOfTextStaysNearTheSizeLimit) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        EncoderConfig wanted{
            .width = 1280, .height = 720, .settings = encoder_settings_for(1280, 720, 0.67F), .codec = codec};
        wanted.settings.max_quantizer = 56;
        wanted.settings.max_frame_bytes = 25'000;
        auto encoder = create_encoder(wanted).value();
        DesktopScene scene(wanted.width, wanted.height, Activity::Still);
        const EncodedFrame first = encoded(*encoder, scene.next());
        EXPECT_TRUE(first.keyframe);
        EXPECT_LT(first.data.size(), 32'000U) << base::enumerator_name(codec);
        EXPECT_GT(first.data.size(), 15'000U) << base::enumerator_name(codec);
    }
}

TEST(H26x, TypingOnASlowNetworkNeedsOnlySmallFramesAndEndsSharp) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        EncoderConfig wanted{
            .width = 640, .height = 480, .settings = encoder_settings_for(640, 480, 1.0F), .codec = codec};
        wanted.settings.max_quantizer = 56;
        wanted.settings.max_frame_bytes = 4000;
        auto encoder = create_encoder(wanted).value();
        auto decoder = create_decoder(codec).value();
        DesktopScene scene(wanted.width, wanted.height, Activity::Typing);
        CapturedFrame frame = scene.next();
        std::optional<DecodedFrame> shown = decoder->decode(encoded(*encoder, frame).data).value();
        for (int i = 0; i < 150; ++i) {
            const auto before = std::exchange(frame, scene.next()).pixels;
            const Bytes data = encoded(*encoder, frame).data;
            if (!data.empty()) shown = decoder->decode(data).value();
            const bool typed = *frame.pixels != *before;
            EXPECT_TRUE(!typed || data.size() < 2000) << base::enumerator_name(codec) << " " << data.size();
        }
        EXPECT_LT(difference(*shown, frame), 3) << base::enumerator_name(codec);
    }
}

/// Returns the settings for a network with 400 kbit/s.
EncoderConfig for_slow_network(VideoCodec codec) {
    EncoderConfig wanted{.width = 1280,
                         .height = 720,
                         .settings = encoder_settings_for(1280, 720, kInitialQualityRatio),
                         .codec = codec};
    wanted.settings.target_bitrate_kbps = 280;
    wanted.settings.full_bitrate_kbps = 440;
    wanted.settings.max_quantizer = 56;
    wanted.settings.max_frame_bytes = 3000;
    return wanted;
}

TEST(SlowNetwork, NewPageIsSharpSoon) {
    constexpr std::size_t kBytesPerSecond = 50'000;
    constexpr std::pair<VideoCodec, double> kMaxSeconds[] = {
        {VideoCodec::Vp9, 2.6}, {VideoCodec::H264, 1.8}, {VideoCodec::H265, 1.8}};
    for (const auto& [codec, max_seconds] : kMaxSeconds) {
        const EncoderConfig wanted = for_slow_network(codec);
        auto encoder = create_encoder(wanted).value();
        ASSERT_TRUE(encoder->set_rate_control(wanted.settings));
        auto decoder = create_decoder(codec).value();
        DesktopScene scene(wanted.width, wanted.height, Activity::FastScrolling);
        std::uint64_t now_us = 0;
        const auto show_page = [&] {
            CapturedFrame frame = scene.next();
            for (int skipped = 0; skipped < 50; ++skipped) frame = scene.next();
            const std::uint64_t start = now_us;
            for (double error = 255; error > 3 && now_us < start + 20'000'000;) {
                frame.captured_at_us = now_us;
                const Bytes data = encoded(*encoder, frame).data;
                if (!data.empty()) error = difference(decoder->decode(data).value().value(), frame);
                now_us += std::max<std::uint64_t>(60'000, data.size() * 1'000'000 / kBytesPerSecond);
            }
            return static_cast<double>(now_us - start) / 1e6;
        };
        show_page();
        EXPECT_LT(show_page(), max_seconds) << base::enumerator_name(codec);
    }
}

TEST(SlowNetwork, SharpPageStaysSharpWhenTheNetworkBecomesSlow) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        const EncoderConfig slow = for_slow_network(codec);
        EncoderConfig fast = slow;
        fast.settings = encoder_settings_for(fast.width, fast.height, kInitialQualityRatio);
        auto encoder = create_encoder(fast).value();
        auto decoder = create_decoder(codec).value();
        DesktopScene scene(fast.width, fast.height, Activity::Typing);
        double worst = 0;
        for (int i = 0; i < 60; ++i) {
            if (i == 30) {
                ASSERT_TRUE(encoder->set_rate_control(slow.settings));
            }
            const CapturedFrame frame = scene.next();
            const Bytes data = encoded(*encoder, frame).data;
            if (data.empty()) continue;
            const DecodedFrame shown = decoder->decode(data).value().value();
            if (i >= 30) worst = std::max(worst, difference(shown, frame));
        }
        EXPECT_LT(worst, 3) << base::enumerator_name(codec);
    }
}

TEST(SlowNetwork, BandwidthNearALimitDoesntCauseKeyframes) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        EncoderConfig wanted = for_slow_network(codec);
        auto encoder = create_encoder(wanted).value();
        DesktopScene scene(wanted.width, wanted.height, Activity::Typing);
        int keyframes = 0;
        for (int i = 0; i < 60; ++i) {
            wanted.settings.max_frame_bytes = i % 20 < 10 ? 10'000 : 40'000;
            ASSERT_TRUE(encoder->set_rate_control(wanted.settings));
            keyframes += encoded(*encoder, scene.next()).keyframe ? 1 : 0;
        }
        EXPECT_EQ(keyframes, 1) << base::enumerator_name(codec);
    }
}

TEST(Libvpx, Vp8ShowsStrongEdgesCorrectlyOnASlowNetwork) {
    constexpr std::uint32_t kBarTop = 400, kBarWidth = 40;  // blue, green and red bars below two windows
    EncoderConfig wanted{.width = 640,
                         .height = 480,
                         .settings = encoder_settings_for(640, 480, 1.5F),
                         .codec = VideoCodec::Vp8};
    wanted.settings.target_bitrate_kbps = 700;
    wanted.settings.max_quantizer = 56;
    wanted.settings.max_frame_bytes = 7500;
    auto encoder = create_encoder(wanted).value();
    ASSERT_TRUE(encoder->set_rate_control(wanted.settings));
    auto decoder = create_decoder(VideoCodec::Vp8).value();

    CapturedFrame frame = DesktopScene(wanted.width, wanted.height, Activity::Still).next();
    auto pixels = std::make_shared<Bytes>(*frame.pixels);
    for (std::size_t i = std::size_t{4} * kBarTop * wanted.width; i < pixels->size(); ++i)
        (*pixels)[i] = i % 4 == 3 || i % 4 == i / 4 % wanted.width / kBarWidth % 3 ? 255 : 0;
    frame.pixels = pixels;
    std::optional<DecodedFrame> shown;
    for (int i = 0; i < 60; ++i) {
        frame.captured_at_us += 100'000;
        const Bytes data = encoded(*encoder, frame).data;
        if (!data.empty()) shown = decoder->decode(data).value();
    }
    EXPECT_LT(difference(*shown, frame), 3);
}

TEST(Libvpx, RejectsAKeyframeWithHugeDimensions) {
    // 65536 pixels per side
    const Bytes huge = {0x82, 0x49, 0x83, 0x42, 0x2F, 0xFF, 0xFF, 0xFF, 0xF0, 0x00, 0x00};
    EXPECT_EQ(message(create_decoder(VideoCodec::Vp9).value()->decode(huge).error()),
              "decoded picture has invalid dimensions: 65536x65536");
}

TEST(Libvpx, HugeFrameAfterASmallOneGetsNoMemory) {
    // 16000 pixels per side
    const Bytes huge = {0x82, 0x49, 0x83, 0x42, 0x23, 0xE7, 0xF3, 0xE7, 0xF0, 0x00, 0x00};
    auto encoder = create_encoder(config()).value();
    Bytes frames = encoded(*encoder, DesktopScene(kWidth, kHeight, Activity::Still).next()).data;
    frames.insert(frames.end(), huge.begin(), huge.end());
    EXPECT_THAT(message(create_decoder(VideoCodec::Vp9).value()->decode(frames).error()),
                ::testing::HasSubstr("VPX_CODEC_MEM_ERROR"));
}

}  // namespace
}  // namespace quillomar::codec
