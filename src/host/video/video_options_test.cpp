#include "host/video/video_options.h"

#include "base/testing/environment.h"
#include "base/testing/eventually.h"
#include "host/desktop/mock_backend.h"
#include "host/session/testing/memory_session.h"
#include "host/session/testing/session_video.h"

namespace quillomar::host {
namespace {

using namespace protocol;
using codec::Size;

constexpr Size kDisplay{640, 384};

/// Two displays of the same size, side by side.
class SmallDesktop : public MockBackend {
 public:
    SmallDesktop()
        : MockBackend({.displays = {display("left", 0), display("right", 320)},
                       .audio_inputs = {},
                       .granted = {CaptureResource::Screen}}) {}

    std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override {
        std::vector<DisplayInfo> displays = state().displays;
        for (DisplayInfo& display : displays) display.primary = display.id.text == primary;
        return displays;
    }

    std::string primary = "left";

 private:
    static DisplayInfo display(const char* id, std::int32_t x) {
        return {.id = {id},
                .name = id,
                .x = x,
                .width = 320,
                .height = 192,
                .pixel_width = kDisplay.width,
                .pixel_height = kDisplay.height};
    }
};

class VideoOptionsTest : public ::testing::Test {
 protected:
    void set(const VideoOptionsBody& body) { EXPECT_TRUE(options.on_video_options(body.encode(), now, now)); }
    /// Simulates a controller whose window has been resized, and returns the host's answer.
    AckBody hint(Size size, DisplayHintReason reason = DisplayHintReason::ManualOverride) {
        const HintBody body{.hint_id = hint_id,
                            .logical_width = size.width,
                            .logical_height = size.height,
                            .physical_width = size.width,
                            .physical_height = size.height,
                            .monitor_id = "m",
                            .reason = reason};
        EXPECT_TRUE(options.on_display_hint(body.encode().value(), now));
        return AckBody::decode(session.sent_one(PayloadType::DisplayCapabilityAck)).value();
    }

    /// Runs the housekeeping until a new pipeline is in use. Returns false if there is none in time.
    bool swaps(Duration timeout = testing::kTimeout) {
        const Instant deadline = base::monotonic_now() + timeout;
        while (base::monotonic_now() < deadline) {
            EXPECT_TRUE(options.housekeeping(now));
            for (const Frame& frame : session.sent()) {
                if (frame.payload_type != PayloadType::DisplaySizeChanged) continue;
                announced = DisplaySizeChangedBody::decode(frame.payload).value();
                return true;
            }
            std::this_thread::sleep_for(1ms);
        }
        return false;
    }
    std::uint32_t bitrate() const { return video.qos.settings().target_bitrate_kbps; }

    Instant now = base::monotonic_now();
    testing::ScopedEnvironment environment;
    testing::MemorySession session;
    std::shared_ptr<SmallDesktop> desktop = std::make_shared<SmallDesktop>();
    CaptureSource source{desktop};
    SessionVideo video = testing::session_video(source, kDisplay, now);
    VideoOptions options{session.link, video};
    DisplaySizeChangedBody announced;
    std::uint32_t hint_id = 1;
};

TEST_F(VideoOptionsTest, QualityAndFrameRateChangeImmediately) {
    const std::uint32_t before = bitrate();
    set({.preset = QualityPreset::Low, .max_fps_milli = 20'001});
    const std::uint32_t low = bitrate();
    EXPECT_LT(low, before);
    EXPECT_EQ(video.qos.client_fps_cap(), 21U);
    EXPECT_EQ(video.qos.fps(), 21U);

    video.qos.restart_from(0.2F, codec::encoder_settings_for(kDisplay.width, kDisplay.height, 0.2F));
    const std::uint32_t congested = bitrate();
    set({.flags = VideoOptionsBody::kKeyframe, .preset = QualityPreset::Low});
    EXPECT_EQ(bitrate(), congested) << "a keyframe request must not raise the bitrate";
    EXPECT_FALSE(swaps(100ms));
}

TEST_F(VideoOptionsTest, KeyframeRequestsAreAnsweredByAKeyframeThatWasQueuedAfterwards) {
    const Bytes request = VideoOptionsBody{.flags = VideoOptionsBody::kKeyframe}.encode();
    video.keyframe_queued_at = now;
    EXPECT_TRUE(options.on_video_options(request, now - 1ms, now));
    EXPECT_TRUE(video.request_keyframe(now)) << "the earlier request would delay this one";

    now += 1s;
    EXPECT_TRUE(options.on_video_options(request, now, now));
    EXPECT_FALSE(video.request_keyframe(now));
}

TEST_F(VideoOptionsTest, NewCodecOrSizeIsUsedOnceItIsReady) {
    set({.preset = QualityPreset::Best, .codec = VideoCodec::Vp8, .max_long_edge = 360});
    EXPECT_EQ(video.pipeline.codec, VideoCodec::Vp9) << "the current video continues";
    set({.preset = QualityPreset::Low, .codec = VideoCodec::Vp8, .max_long_edge = 360});
    ASSERT_TRUE(swaps());
    EXPECT_EQ(video.pipeline.codec, VideoCodec::Vp8);
    EXPECT_EQ(video.pipeline.size, (Size{360, 216}));
    EXPECT_EQ((Size{announced.width, announced.height}), video.pipeline.size);
    EXPECT_EQ(announced.reason, DisplaySizeReason::VideoOptions);
    EXPECT_TRUE(options.housekeeping(now));
    EXPECT_TRUE(video.scaled);
    EXPECT_FLOAT_EQ(video.qos.ratio(), 0.35F) << "the last request wins over the first, prepared one";

    now += 250ms;
    set({.preset = QualityPreset::Low, .codec = VideoCodec::Vp8});
    ASSERT_TRUE(swaps());
    EXPECT_EQ(video.pipeline.size, kDisplay) << "without a limit the video has full size";
    EXPECT_EQ(announced.change_id, 2U);
    EXPECT_TRUE(options.housekeeping(now));
    EXPECT_FALSE(video.scaled);
}

TEST_F(VideoOptionsTest, AppliesTheLastOfManyRequests) {
    set({.codec = VideoCodec::Vp8});
    set({.codec = VideoCodec::Vp9});
    EXPECT_FALSE(swaps(100ms)) << "already active";
    EXPECT_FLOAT_EQ(video.qos.ratio(), 1.5F);

    set({.codec = VideoCodec::Vp8, .max_long_edge = 400});
    set({.codec = VideoCodec::Vp8, .max_long_edge = 500});
    EXPECT_FALSE(swaps(100ms)) << "too soon after the first change";
    now += 250ms;
    ASSERT_TRUE(swaps());
    EXPECT_EQ(video.pipeline.size.width, 500U);
}

TEST_F(VideoOptionsTest, UnsupportedCodecDoesntAffectOtherOptions) {
    set({.preset = QualityPreset::Low, .codec = VideoCodec::Av1});
    EXPECT_FLOAT_EQ(video.qos.ratio(), 0.35F);
    EXPECT_FALSE(swaps(100ms));
    EXPECT_TRUE(options.on_video_options(Bytes(3), now, now)) << "an invalid message changes nothing either";
}

TEST_F(VideoOptionsTest, VideoSizeFollowsTheControllersWindowIfAllowed) {
    EXPECT_EQ(hint({320, 192}).result_code, AckResult::AcceptedClamped);
    EXPECT_FALSE(swaps(100ms)) << "the display's own size is kept";

    environment.set("QUILLOMAR_CAPTURE_NATIVE", "0");
    const AckBody refused = hint({7'682, 192});
    EXPECT_EQ(refused.result_code, AckResult::RejectedInvalid);
    EXPECT_EQ((Size{refused.rect->width, refused.rect->height}), (Size{320, 192}));
    EXPECT_EQ(hint(kDisplay).result_code, AckResult::AcceptedExact);
    EXPECT_FALSE(swaps(100ms));

    hint({400, 384}, DisplayHintReason::WindowResize);
    now += 699ms;
    EXPECT_FALSE(swaps(100ms)) << "the window is still being dragged";
    hint({321, 384}, DisplayHintReason::WindowResize);
    now += 700ms;
    ASSERT_TRUE(swaps());
    EXPECT_EQ(video.pipeline.size, (Size{320, 192}));
    EXPECT_EQ(announced.reason, DisplaySizeReason::CoalescedResize);
}

/// Datagrams may get lost, and controllers connect again after 10 s without any.
TEST_F(VideoOptionsTest, RepeatsTheDisplaysAreaForTenSeconds) {
    const auto areas = [&] {
        int sent = 0;
        for (int seconds = 0; seconds < 20; ++seconds) {
            EXPECT_TRUE(options.housekeeping(now));
            now += 1s;
            for (const Frame& frame : session.sent()) {
                if (frame.payload_type != PayloadType::DisplayCapabilityAck) continue;
                ++sent;
                EXPECT_EQ(AckBody::decode(frame.payload)->rect->x, desktop->primary == "right" ? 320U : 0U);
            }
        }
        return sent;
    };
    EXPECT_EQ(areas(), 11);
    desktop->primary = "right";
    EXPECT_EQ(areas(), 11);
    options.restart(now);
    EXPECT_EQ(areas(), 11) << "for a controller that has connected again";
}

TEST_F(VideoOptionsTest, SwitchesToANewPrimaryDisplayOfTheSameSize) {
    EXPECT_TRUE(options.housekeeping(now));
    session.sent();
    desktop->primary = "right";
    now += 1s;
    EXPECT_TRUE(options.housekeeping(now));
    const AckBody ack = AckBody::decode(session.sent_one(PayloadType::DisplayCapabilityAck)).value();
    EXPECT_EQ(ack.rect->x, 320U) << "the controller maps its pointer to this rectangle";
    ASSERT_TRUE(swaps());
    EXPECT_EQ(video.pipeline.capture.display.text, "right");
    EXPECT_EQ(video.pipeline.size, kDisplay);
}

TEST_F(VideoOptionsTest, ReconnectingControllerGetsTheCurrentVideoSize) {
    environment.set("QUILLOMAR_CAPTURE_NATIVE", "0");
    options.restart(now);
    EXPECT_EQ(hint({320, 192}).width, kDisplay.width);
    hint({320, 192});
    EXPECT_FALSE(swaps(100ms)) << "a repeated hint is only answered";
    hint_id = 2;
    hint({320, 192});
    EXPECT_TRUE(swaps());
}

}  // namespace
}  // namespace quillomar::host
