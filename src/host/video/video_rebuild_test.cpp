#include "host/video/video_rebuild.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "host/desktop/mock_backend.h"

namespace quillomar::host {
namespace {

using platform::capture_error::OsError;

constexpr codec::Size kSize{64, 48};

/// Counts its running captures. Tests can corrupt their frames, and delay their end.
class FaultyDesktop : public MockBackend {
 public:
    using Frame = std::expected<CapturedFrame, CaptureError>;

    std::atomic<int> running = 0;
    std::atomic<bool> ends_slowly = false;
    std::function<Frame(Frame)> corrupt = [](Frame frame) { return frame; };

    std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId& display, const CaptureConfig& config) override {
        TRY(auto stream, MockBackend::start_video(display, config));
        return std::make_unique<Stream>(*this, std::move(stream));
    }

 private:
    class Stream : public VideoStream {
     public:
        Stream(FaultyDesktop& desktop, std::unique_ptr<VideoStream> stream)
            : desktop_(desktop), stream_(std::move(stream)) {
            ++desktop_.running;
        }
        ~Stream() override {
            for (int ms = 0; desktop_.ends_slowly && ms < 5000; ++ms) std::this_thread::sleep_for(1ms);
            --desktop_.running;
        }
        Frame next_frame() override { return desktop_.corrupt(stream_->next_frame()); }
        Outcome<CaptureError> set_frame_rate(std::uint32_t) override { return {}; }
        Outcome<CaptureError> set_resolution(std::uint32_t, std::uint32_t) override { return {}; }
        CaptureStats stats() const override { return {}; }

     private:
        FaultyDesktop& desktop_;
        std::unique_ptr<VideoStream> stream_;
    };
};

struct Rebuild : ::testing::Test {
    std::shared_ptr<FaultyDesktop> desktop = std::make_shared<FaultyDesktop>();
    VideoRebuild rebuild{CaptureSource{desktop}};
    const CaptureSession running{{"mock-display-0"}, kSize, nullptr};

    void request(codec::Size size, RebuildReason reason = RebuildReason::DisplayResize) {
        rebuild.request({.display = running.display, .size = size}, reason, running);
    }
    RebuildResult wait_for_result() {
        while (true) {
            if (auto result = rebuild.poll_ready(running)) return *std::move(result);
            std::this_thread::sleep_for(1ms);
        }
    }
};
using VideoRebuildTest = Rebuild;

TEST_F(VideoRebuildTest, ReturnsThePipelineOfTheNewestRequest) {
    desktop->ends_slowly = true;
    for (std::uint32_t side : {16, 32, 80, 96}) request({side, side});
    const RebuildResult result = wait_for_result();
    ASSERT_TRUE(result.pipeline) << result.pipeline.error();
    EXPECT_EQ(result.pipeline->target.size.width, 96u);
    EXPECT_EQ(result.pipeline->first_frame->height, 96u);
    EXPECT_FALSE(rebuild.poll_ready(running));
    EXPECT_EQ(desktop->running, 2) << "must not wait until the first capture ends";
    desktop->ends_slowly = false;
    while (desktop->running > 1) std::this_thread::sleep_for(1ms);
}

TEST_F(VideoRebuildTest, NeedsNoCaptureForTheSameSize) {
    request(kSize);
    const RebuildResult result = wait_for_result();
    ASSERT_TRUE(result.pipeline);
    EXPECT_FALSE(result.pipeline->capture);
    EXPECT_EQ(desktop->running, 0);
}

TEST_F(VideoRebuildTest, ReportsWhyItFailed) {
    request({0, 0}, RebuildReason::VideoOptions);
    EXPECT_TRUE(wait_for_result().pipeline.error().starts_with(
        "video-options encoder prepare: libvpx VP9 encoder init: "));

    desktop->corrupt = [](FaultyDesktop::Frame frame) {
        frame->width = 10;
        return frame;
    };
    request({32, 32});
    EXPECT_EQ(wait_for_result().pipeline.error(),
              "display-resize prepared first frame mismatch: got 10x32, want 32x32");
    EXPECT_EQ(desktop->running, 0);

    desktop->corrupt = [](const FaultyDesktop::Frame&) -> FaultyDesktop::Frame {
        return fail(CaptureError(OsError{-1, "display gone"}));
    };
    request({32, 32}, RebuildReason::OsResolutionChange);
    EXPECT_EQ(wait_for_result().pipeline.error(), "os-resolution-change capture stopped before first frame");
}

TEST_F(VideoRebuildTest, FailsIfNoFrameArrives) {
    desktop->corrupt = [](const FaultyDesktop::Frame&) -> FaultyDesktop::Frame {
        return fail(CaptureError(OsError{OsError::kTimedOut, "nothing new"}));
    };
    request({32, 32});
    EXPECT_EQ(wait_for_result().pipeline.error(), "display-resize capture stopped before first frame");
}

TEST(VideoRebuild, CanBeDestroyedWhileRunning) {
    auto desktop = std::make_shared<FaultyDesktop>();
    auto rebuild = std::make_unique<VideoRebuild>(CaptureSource{desktop});
    rebuild->request({.display = {}, .size = {32, 32}}, RebuildReason::DisplayResize, {{}, kSize, nullptr});
    rebuild.reset();
    while (desktop.use_count() > 1) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(desktop->running, 0);
}

}  // namespace
}  // namespace quillomar::host
