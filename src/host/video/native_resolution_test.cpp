#include "host/video/native_resolution.h"

#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "host/desktop/mock_backend.h"
#include "host/session/testing/memory_session.h"
#include "host/session/testing/session_video.h"
#include "platform/testing/fake_display_modes.h"

namespace quillomar::host {
namespace {

using namespace protocol;
using codec::Size;

constexpr std::uint32_t kDisplay = 7;

/// A desktop whose display modes can be changed.
class SwitchableDesktop : public MockBackend {
 public:
    SwitchableDesktop() {
        modes->displays.set(
            {{kDisplay,
              {.modes = {{640, 384, 640, 384, 60}, {320, 240, 320, 240, 60}, {480, 480, 480, 480, 60}}}}});
    }
    std::expected<std::vector<DisplayInfo>, CaptureError> list_displays() override {
        const auto mode = modes->current(kDisplay).value();
        return std::vector<DisplayInfo>{{.id = {std::to_string(kDisplay)},
                                         .name = "Switchable",
                                         .width = mode.width,
                                         .height = mode.height,
                                         .pixel_width = mode.pixel_width,
                                         .pixel_height = mode.pixel_height,
                                         .primary = true}};
    }
    std::expected<std::unique_ptr<VideoStream>, CaptureError> start_video(
        const DisplayId&, const CaptureConfig& config) override {
        return MockBackend::start_video({"mock-display-0"}, config);
    }

    std::shared_ptr<testing::FakeDisplayModes> modes = std::make_shared<testing::FakeDisplayModes>();
};

class NativeResolutionTest : public ::testing::Test {
 protected:
    void ask(std::uint16_t width, std::uint16_t height, std::uint16_t number) {
        const SetDisplayResolutionBody request{0, width, height, 0, number};
        resolution->on_set_display_resolution(request.encode(), now);
    }
    /// Returns the display modes that the controller was sent.
    SupportedResolutionsBody reported_resolutions() {
        for (const Frame& frame : session.sent()) {
            if (frame.payload_type != PayloadType::ControlSupportedResolutions) continue;
            return SupportedResolutionsBody::decode(frame.payload).value();
        }
        return {};
    }
    /// Waits until a new pipeline is in use, and returns the size of its video.
    Size next_size() {
        const Size before = video.pipeline.size;
        for (const Instant end = base::monotonic_now() + testing::kTimeout; base::monotonic_now() < end;) {
            EXPECT_TRUE(options.housekeeping(now));
            if (video.pipeline.size != before) break;
            std::this_thread::sleep_for(1ms);
        }
        return video.pipeline.size;
    }

    Instant now = base::monotonic_now();
    testing::MemorySession session;
    std::shared_ptr<SwitchableDesktop> desktop = std::make_shared<SwitchableDesktop>();
    CaptureSource source{desktop};
    SessionVideo video = testing::session_video(source, {640, 384}, now);
    VideoOptions options{session.link, video};
    std::optional<NativeResolution> resolution{
        std::in_place, session.link, video, options,
        std::make_shared<DisplayModeSwitch>(desktop->modes, std::nullopt)};
};

TEST_F(NativeResolutionTest, ControllerCanSwitchTheDisplayModeForTheSession) {
    EXPECT_EQ(reported_resolutions().modes.size(), 3u);
    ask(320, 240, 5);
    const SupportedResolutionsBody after = reported_resolutions();
    EXPECT_EQ(std::pair(after.current_width, after.original_width),
              std::pair(std::uint16_t{320}, std::uint16_t{640}));
    EXPECT_EQ(after.pixels->display_request_seq, 5);
    EXPECT_EQ(next_size(), (Size{320, 240}));

    resolution.reset();
    EXPECT_EQ(desktop->modes->current(kDisplay)->width, 640u);
    now += 1s;
    EXPECT_EQ(next_size(), (Size{640, 384}));
}

TEST_F(NativeResolutionTest, AppliesTheLastOfManyRequests) {
    ask(320, 240, 1);
    ask(640, 384, 2);
    ask(480, 480, 3);
    reported_resolutions();
    now += 1999ms;
    EXPECT_TRUE(resolution->housekeeping(now));
    EXPECT_EQ(desktop->modes->current(kDisplay)->width, 320u);
    now += 1ms;
    EXPECT_EQ(resolution->next_due(), now);
    EXPECT_TRUE(resolution->housekeeping(now));
    EXPECT_EQ(desktop->modes->current(kDisplay)->width, 480u);
    EXPECT_EQ(reported_resolutions().pixels->display_request_seq, 3);
}

TEST_F(NativeResolutionTest, RepeatedRequestIsAnsweredButNotAppliedAgain) {
    ask(320, 240, 5);
    reported_resolutions();
    ask(320, 240, 5);
    EXPECT_EQ(reported_resolutions().current_width, 320);
    EXPECT_EQ(resolution->next_due(), Instant::max());
}

TEST_F(NativeResolutionTest, ReconnectedControllerGetsTheModesAndCanRequestTheSameOne) {
    ask(320, 240, 5);
    reported_resolutions();
    resolution->restart(now);
    EXPECT_EQ(reported_resolutions().current_width, 320);
    desktop->modes->displays.change([](auto& displays) { displays[kDisplay].current = 0; });
    now += 2s;
    ask(320, 240, 5);
    EXPECT_EQ(desktop->modes->current(kDisplay)->width, 320u) << "the controller may reuse its numbers";
}

TEST_F(NativeResolutionTest, RefusalReportsTheCurrentDisplayMode) {
    reported_resolutions();
    ask(1024, 768, 9);
    const SupportedResolutionsBody refusal = reported_resolutions();
    EXPECT_EQ(refusal.current_width, 640);
    EXPECT_EQ(refusal.pixels->display_request_seq, 9);
}

TEST_F(NativeResolutionTest, VideoAndReportFollowEveryDisplayModeChange) {
    ask(320, 240, 5);
    reported_resolutions();
    EXPECT_TRUE(resolution->housekeeping(now));
    EXPECT_EQ(reported_resolutions().current_width, 0) << "nothing has changed";

    desktop->modes->displays.change([](auto& displays) { displays[kDisplay].current = 2; });
    now += 1s;
    EXPECT_EQ(next_size(), (Size{480, 480}));
    EXPECT_TRUE(resolution->housekeeping(now));
    const SupportedResolutionsBody report = reported_resolutions();
    EXPECT_EQ(report.current_width, 480);
    EXPECT_EQ(report.pixels->display_request_seq, 5) << "controllers ignore older numbers";

    now += 1s;
    EXPECT_TRUE(options.housekeeping(now));
    EXPECT_TRUE(resolution->housekeeping(now));
    EXPECT_EQ(reported_resolutions().current_width, 480) << "the first report may have got lost";
}

}  // namespace
}  // namespace quillomar::host
