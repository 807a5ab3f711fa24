#include "host/video/video_step.h"

#include "host/session/testing/loopback_session.h"
#include "host/session/testing/memory_session.h"
#include "host/session/testing/session_video.h"

namespace quillomar::host {
namespace {

/// A picture that doesn't change, with a pointer that can change.
class Desktop : public testing::GreyDesktop {
 public:
    std::shared_ptr<const platform::PointerPicture> pointer_picture() override { return pointer; }
    std::shared_ptr<const platform::PointerPicture> pointer;
};

class VideoStepTest : public ::testing::Test {
 protected:
    static constexpr codec::Size kSize{320, 192};

    VideoStepTest() {
        while (frames_sent() == 0) pass(1ms);
    }

    /// Shows a new pointer, and blocks until its image has been sent.
    void show_pointer() {
        desktop->pointer =
            std::make_shared<platform::PointerPicture>(platform::PointerPicture{1, 1, 0, 0, Bytes(4)});
        EXPECT_TRUE(pointer_sent_after_a_change());
    }
    /// Returns true if the pointer's image is sent with the next captured frames.
    bool pointer_sent_after_a_change() {
        desktop->show(100);
        for (int i = 0; i < 500; ++i) {
            std::this_thread::sleep_for(1ms);  // the capture runs in real time
            pass(Duration::zero());
            if (pointer_images_sent() > 0) return true;
        }
        return false;
    }
    std::ptrdiff_t pointer_images_sent() {
        return std::ranges::count(session.sent(), protocol::PayloadType::ControlCursorShapeChunk,
                                  &protocol::Frame::payload_type);
    }
    /// Returns the number of frames that were sent since the session started.
    std::uint64_t frames_sent() const { return video.pipeline.packer.next_frame_id() - 1; }
    void pass(Duration time) {
        now += time;
        ASSERT_TRUE(step.housekeeping(now));
    }

    Instant now = base::monotonic_now();
    testing::MemorySession session;
    std::shared_ptr<Desktop> desktop = std::make_shared<Desktop>();
    CaptureSource source{desktop};
    SessionVideo video = testing::session_video(source, kSize, now);
    VideoSender sender{session.link, spawn_video_pacer(session.listener).value(), 16'000'000, now};
    StreamStatistics statistics{now};
    VideoStep step{session.link, video, sender, statistics};
};

/// Records the capture times of its frames.
class RecordingEncoder : public codec::VideoEncoder {
 public:
    explicit RecordingEncoder(std::vector<std::uint64_t>& times_us) : times_us_(times_us) {}
    Outcome<codec::CodecError> encode(const CapturedFrame& frame) override {
        times_us_.push_back(frame.captured_at_us);
        return {};
    }
    std::expected<std::optional<codec::EncodedFrame>, codec::CodecError> collect() override {
        return codec::EncodedFrame{.data = {1}, .captured_at_us = times_us_.back()};
    }
    void request_keyframe() override {}
    bool keyframe_requested() const override { return false; }
    void request_frame() override {}
    Outcome<codec::CodecError> set_rate_control(const codec::EncoderSettings&) override { return {}; }
    std::string describe() const override { return "recording"; }

 private:
    std::vector<std::uint64_t>& times_us_;
};

TEST_F(VideoStepTest, TimestampsAdvanceWhileNothingChanges) {
    std::vector<std::uint64_t> times_us;
    video.pipeline.encoder = std::make_unique<RecordingEncoder>(times_us);
    for (int i = 0; i < 300; ++i) pass(10ms);
    ASSERT_GT(times_us.size(), 20U);
    EXPECT_NEAR(static_cast<double>(times_us.back() - times_us.front()), 2.9e6, 2e5);
}

TEST_F(VideoStepTest, CongestionLowersTheFrameRateButDoesntDelaySharpening) {
    for (const Duration round_trip : {10ms, 1000ms, 1000ms}) {
        pass(1s);
        const auto probe = video.qos.next_probe(now).value();
        now += round_trip;
        ASSERT_TRUE(video.qos.on_probe_reply(probe.reply_with_loss(0), now));
    }
    std::vector<std::uint64_t> times_us;
    video.pipeline.encoder = std::make_unique<RecordingEncoder>(times_us);
    for (int i = 0; i < 300; ++i) pass(10ms);
    EXPECT_LT(video.qos.fps(), 10U);
    EXPECT_GT(times_us.size(), 40U);
}

TEST_F(VideoStepTest, RepeatsAStillVideoFrameEveryTwoSeconds) {
    for (const std::uint32_t fps : {60, 12, 2, 1}) {
        video.qos.set_client_fps_cap(fps);
        for (int i = 0; i < 3000; ++i) pass(10ms);  // until it is sharp
        const std::uint64_t before = frames_sent();
        Duration silence{}, longest{};
        for (int i = 0; i < 3000; ++i) {
            const std::uint64_t sent = frames_sent();
            pass(10ms);
            silence = frames_sent() == sent ? silence + 10ms : Duration{};
            longest = std::max(longest, silence);
        }
        EXPECT_LE(longest, 2s) << fps;
        EXPECT_LE(frames_sent() - before, 60U) << fps;
    }
}

TEST_F(VideoStepTest, SendsEachChangeImmediatelyAndOnce) {
    pass(2s);
    ASSERT_EQ(video.qos.fps(), 30);
    // First a display that is a little faster than the frame rate, then one that is slower.
    for (int change = 1; change <= 26; ++change) {
        const std::uint64_t before = frames_sent();
        desktop->show(static_cast<std::uint8_t>(100 + change));
        for (int i = 0; i < 500 && frames_sent() == before; ++i) {
            std::this_thread::sleep_for(1ms);  // the capture runs in real time
            pass(Duration::zero());
        }
        ASSERT_EQ(frames_sent(), before + 1) << "not sent immediately: " << change;
        pass(change <= 16 ? 31ms : 39ms);
        ASSERT_EQ(frames_sent(), before + 1) << "sent more than once: " << change;
    }
}

TEST_F(VideoStepTest, SendsANewPointerImmediately) {
    for (int i = 0; i < 300; ++i) pass(10ms);  // until the picture is sharp
    const std::uint64_t before = frames_sent();
    desktop->pointer =
        std::make_shared<platform::PointerPicture>(platform::PointerPicture{1, 1, 0, 0, Bytes(4)});
    desktop->show(100);  // the same picture
    for (int i = 0; i < 500 && frames_sent() == before; ++i) {
        std::this_thread::sleep_for(1ms);  // the capture runs in real time
        pass(Duration::zero());
    }
    EXPECT_EQ(frames_sent(), before + 1);
}

TEST_F(VideoStepTest, RepeatsThePointerImageInCaseItWasLost) {
    show_pointer();
    for (int i = 0; i < 60; ++i) pass(100ms);
    EXPECT_GE(pointer_images_sent(), 6);
    for (int i = 0; i < 600; ++i) pass(100ms);
    EXPECT_LE(pointer_images_sent(), 20) << "repeated only rarely";
}

TEST_F(VideoStepTest, ReconnectedControllerGetsEverythingAgain) {
    show_pointer();
    const auto probe = video.qos.next_probe(now += 1s).value();
    EXPECT_TRUE(video.qos.on_probe_reply(probe.reply_with_loss(0), now + 900ms));
    pass(Duration::zero());
    session.sent();
    EXPECT_FALSE(video.pipeline.encoder->keyframe_requested());

    step.restart(now);
    EXPECT_TRUE(video.pipeline.encoder->keyframe_requested());
    EXPECT_TRUE(pointer_sent_after_a_change());
    EXPECT_NE(video.qos.inputs_text(false).find("last_rtts_ms=[]"), std::string::npos)
        << "the new network path may be faster";
}

TEST_F(VideoStepTest, KeyframeDoesntWaitForTheNextChange) {
    video.qos.set_client_fps_cap(1);
    for (int i = 0; i < 300; ++i) pass(10ms);
    while (step.next_due() - now < 500ms) pass(10ms);
    const std::uint64_t before = frames_sent();
    ASSERT_TRUE(video.request_keyframe(now));
    pass(1ms);
    EXPECT_EQ(frames_sent(), before + 1);
    EXPECT_TRUE(step.dynamic());
}

TEST_F(VideoStepTest, SwitchesToTheRemainingDisplayIfOneIsUnplugged) {
    const FrameBroadcast* before = video.pipeline.capture.frames.get();
    desktop->fail_captures(platform::capture_error::DeviceUnavailable{"the display is gone"});
    for (int i = 0; i < 500 && video.pipeline.capture.frames.get() == before; ++i) {
        std::this_thread::sleep_for(1ms);
        pass(Duration::zero());
    }
    EXPECT_NE(video.pipeline.capture.frames.get(), before);
}

TEST_F(VideoStepTest, LosingTheDesktopEndsTheSessionSoThatControllersReconnect) {
    desktop->set_gone(true);
    desktop->fail_captures(platform::capture_error::DeviceUnavailable{"the X server is gone"});
    StreamStep last;
    for (int i = 0; i < 500 && last; ++i) {
        std::this_thread::sleep_for(1ms);
        last = step.housekeeping(now);
    }
    ASSERT_FALSE(last);
    EXPECT_TRUE(last.error().orderly) << last.error().text;
    EXPECT_EQ(std::ranges::count(session.sent(), protocol::PayloadType::ControlClose,
                                 &protocol::Frame::payload_type),
              0)
        << "after the message that the display can't be captured, controllers don't reconnect";
}

TEST_F(VideoStepTest, FailsIfTheDisplayStaysSmallerThanTheVideoForThreeSeconds) {
    video.pipeline.size = {640, 384};
    const std::uint64_t before = frames_sent();
    pass(1s);
    pass(2900ms);
    EXPECT_EQ(frames_sent(), before);
    const StreamStep late = step.housekeeping(now + 100ms);
    ASSERT_FALSE(late);
    EXPECT_EQ(late.error().text,
              "capture frames 320x192 stayed smaller than the encode size 640x384 for 3000ms");
    EXPECT_FALSE(late.error().orderly);
}

TEST_F(VideoStepTest, SessionSurvivesARotationOnASlowComputer) {
    video.pipeline.size = {640, 384};
    pass(1s);
    video.rebuild.request({.display = {}, .size = {320, 192}}, RebuildReason::OsResolutionChange,
                          video.pipeline.capture);
    for (int i = 0; i < 20; ++i) pass(1s);
    ASSERT_TRUE(testing::eventually(
        "a new pipeline", [&] { return video.rebuild.poll_ready(video.pipeline.capture).has_value(); }));
    pass(2900ms);
    EXPECT_FALSE(step.housekeeping(now + 100ms)) << "nothing else can help";
}

}  // namespace
}  // namespace quillomar::host
