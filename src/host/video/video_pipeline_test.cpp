#include "host/video/video_pipeline.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/testing/eventually.h"
#include "host/desktop/mock_backend.h"
#include "host/video/video_rebuild.h"

namespace quillomar::host {
namespace {

using platform::capture_error::DeviceUnavailable;
using protocol::CaptureUnavailableKind;

constexpr codec::Size kSmall{64, 48}, kSmaller{32, 16};

CaptureSource source(MockBackend::State state, std::optional<DisplayId> preferred = {}) {
    return {std::make_shared<MockBackend>(std::move(state)), std::move(preferred)};
}
CaptureSource source() { return {std::make_shared<MockBackend>()}; }

VideoPipeline pipeline(const CaptureSource& from) {
    return {.capture = start_capture(from, kSmall).value(),
            .encoder = build_video_encoder({.display = {}, .size = kSmall}).value(),
            .size = kSmall};
}

SharedFrame next_frame(CaptureSession& capture) {
    return capture.frames->recv_until(base::monotonic_now() + testing::kTimeout);
}

codec::EncodedFrame encode(VideoPipeline& live) {
    EXPECT_TRUE(live.encoder->encode(*next_frame(live.capture)));
    return live.encoder->collect().value().value();
}

TEST(StartCapture, CapturesThePreferredOrThePrimaryDisplay) {
    const MockBackend::State two = MockBackend().state();
    MockBackend::State unmarked = two;
    unmarked.displays[0].primary = false;
    EXPECT_EQ(start_capture(source(two, DisplayId{"mock-display-1"}), kSmall)->display.text,
              "mock-display-1");
    EXPECT_EQ(start_capture(source(two, DisplayId{"gone"}), kSmall)->display.text, "mock-display-0");
    EXPECT_EQ(start_capture(source(unmarked), kSmall)->display.text, "mock-display-0");

    CaptureSession capture = start_capture(source(), kSmall).value();
    EXPECT_EQ(next_frame(capture)->width, kSmall.width);
}

TEST(StartCapture, CapturesTheNextDisplayIfTheFirstIsTurnedOffAtThatMoment) {
    class Desktop : public MockBackend {
     public:
        std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override {
            auto displays = MockBackend::list_displays();
            if (turned_off_) displays->erase(displays->begin());
            return displays;
        }
        std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
            const DisplayId& display, const CaptureConfig& config) override {
            if (!std::exchange(turned_off_, true)) return fail(DeviceUnavailable{"unknown display"});
            return MockBackend::start_video(display, config);
        }

     private:
        bool turned_off_ = false;
    };
    EXPECT_EQ(start_capture({std::make_shared<Desktop>()}, kSmall)->display.text, "mock-display-1");
}

TEST(StartCapture, ReturnsTheReasonThatTheControllerGets) {
    MockBackend::State state = MockBackend().state();
    state.granted.clear();
    const CaptureFailure denied = start_capture(source(state), kSmall).error();
    EXPECT_EQ(denied.kind, CaptureUnavailableKind::PermissionDenied);
    EXPECT_EQ(denied.text,
              "capture start_capture: PermissionDenied { resource: Screen } (after 1 attempt(s); controller "
              "told permission_denied)");
    state.displays.clear();
    const CaptureFailure empty = start_capture(source(state), kSmall).error();
    EXPECT_EQ(empty.kind, CaptureUnavailableKind::Unspecified);
    EXPECT_EQ(empty.text,
              "capture start_capture: DeviceUnavailable { detail: \"capture display selection: capture "
              "list_displays returned no displays\" } (after 1 attempt(s); controller told unspecified)");
}

TEST(BuildVideoEncoder, CreatesTheRequestedEncoderOrReportsWhyNot) {
    const auto target = [](VideoCodec codec, bool full_chroma) {
        return RebuildTarget{.display = {}, .size = kSmall, .codec = codec, .full_chroma = full_chroma};
    };
    const auto description = [&](VideoCodec codec, bool full_chroma) {
        return build_video_encoder(target(codec, full_chroma)).value()->describe();
    };
    EXPECT_EQ(description(VideoCodec::Vp9, true), "libvpx Vp9 (software) i444=true");
    EXPECT_EQ(description(VideoCodec::Vp8, true), "libvpx Vp8 (software) i444=false");
    EXPECT_EQ(build_video_encoder(target(VideoCodec::Av1, false)).error(),
              "codec Av1 not supported for encode on this host");
    for (VideoCodec codec : {VideoCodec::H264, VideoCodec::H265}) {
        EXPECT_EQ(description(codec, true), "VideoToolbox 64x48 hardware=false (session property)");
    }
    EXPECT_TRUE(build_video_encoder({.display = {}, .size = {0, 0}})
                    .error()
                    .starts_with("libvpx VP9 encoder init: InvalidDimensions"));
}

TEST(VideoPipeline, IsReplacedAsAWholeAndContinuesFrameIds) {
    const CaptureSource from = source();
    VideoPipeline live = pipeline(from);
    QosController qos(kSmall, Instant{}, PictureQuality::kMinRatio);
    EXPECT_TRUE(encode(live).keyframe);
    const codec::EncodedFrame second = encode(live);
    EXPECT_FALSE(second.keyframe);
    ASSERT_TRUE(live.packer.packetize_frame(Bytes(10), true, 1));

    const RebuildTarget target{{}, kSmaller, 3.0F, VideoCodec::Vp8};
    auto prepared = prepare_pipeline(target, RebuildReason::VideoOptions, from, true).value();
    const auto old = commit_prepared_pipeline(live, qos, std::move(prepared));
    ASSERT_TRUE(old);
    EXPECT_EQ(old->size, kSmall);
    EXPECT_EQ(live.capture.size, kSmaller);
    EXPECT_EQ(live.frame->width, kSmaller.width);
    EXPECT_EQ(live.packer.next_frame_id(), 2u);
    EXPECT_TRUE(encode(live).keyframe);
    EXPECT_EQ(qos.ratio(), 2.0F);
    EXPECT_EQ(qos.settings(), codec::encoder_settings_for(kSmaller.width, kSmaller.height, 2.0F));

    auto same_size = prepare_pipeline({{}, kSmaller}, RebuildReason::EncoderFallback, from, false).value();
    EXPECT_FALSE(commit_prepared_pipeline(live, qos, std::move(same_size)));
    EXPECT_EQ(live.codec, VideoCodec::Vp9);
    EXPECT_TRUE(encode(live).keyframe);
}

}  // namespace
}  // namespace quillomar::host
