#include "host/desktop/desktop_backend.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "base/channel.h"

namespace quillomar::host {
namespace {

using platform::Display;
using platform::KeyModifier;
using platform::PointerEvent;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

/// Records the calls that a real desktop would receive.
class FakeDesktop : public platform::Screens, public platform::Pointer, public platform::InputPoster {
 public:
    platform::Desktop facilities() {
        const std::shared_ptr<FakeDesktop> self(this, [](FakeDesktop*) {});
        return {.screens = self, .pointer = self, .input = self};
    }
    std::vector<std::string> take_posted() { return std::exchange(posted, {}); }

    bool allowed = true;
    std::vector<std::string> posted;
    std::optional<platform::PointerPosition> place;
    std::vector<Display> list = {{.number = 7,
                                  .x = 0,
                                  .y = 0,
                                  .width = 1440,
                                  .height = 900,
                                  .pixel_width = 2880,
                                  .pixel_height = 1800},
                                 {.number = 9,
                                  .x = 1440,
                                  .y = -100,
                                  .width = 800,
                                  .height = 600,
                                  .pixel_width = 800,
                                  .pixel_height = 600}};
    /// Frames for the running capture.
    base::Channel<std::expected<CapturedFrame, CaptureError>> frames;
    std::uint32_t frame_rate = 0;

 private:
    struct Capture : platform::ScreenCapture {
        explicit Capture(FakeDesktop& from) : desktop(from) {}
        std::expected<std::optional<CapturedFrame>, CaptureError> next_frame(Instant deadline) override {
            auto next = desktop.frames.recv_until(deadline);
            if (!next) return std::nullopt;
            return *std::move(next);
        }
        void set_frame_rate(std::uint32_t fps) override { desktop.frame_rate = fps; }
        FakeDesktop& desktop;
    };

    bool permitted() override { return allowed; }
    std::expected<std::vector<Display>, CaptureError> displays() override { return list; }
    std::expected<std::unique_ptr<platform::ScreenCapture>, CaptureError> capture(
        std::uint32_t, const Settings& settings) override {
        frame_rate = settings.frame_rate;
        return std::make_unique<Capture>(*this);
    }
    std::optional<platform::PointerPosition> position() override { return place; }
    std::shared_ptr<const platform::PointerPicture> picture() override { return nullptr; }
    bool key(std::uint16_t code, bool down, std::uint8_t modifiers) override {
        posted.push_back(fmt::format("{}{} with {}", down ? '+' : '-', code, modifiers));
        return true;
    }
    bool text(char32_t character) override {
        posted.push_back(fmt::format("U+{:04X}", static_cast<std::uint32_t>(character)));
        return true;
    }
    bool pointer(PointerEvent event, std::int32_t x, std::int32_t y) override {
        constexpr const char* names[] = {"left down",    "left up",    "right down", "right up",
                                         "middle down",  "middle up",  "back down",  "back up",
                                         "forward down", "forward up", "moved",      "left dragged",
                                         "right dragged"};
        posted.push_back(fmt::format("{} at {},{}", names[static_cast<int>(event)], x, y));
        return true;
    }
    bool wheel(std::int32_t vertical, std::int32_t horizontal) override {
        posted.push_back(fmt::format("wheel {},{}", vertical, horizontal));
        return true;
    }
};

class DesktopBackendTest : public ::testing::Test {
 protected:
    FakeDesktop desktop;
    DesktopBackend backend{desktop.facilities()};
};

template <typename Result>
std::string error(const Result& result) {
    return result ? "no error" : base::debug(result.error());
}

TEST_F(DesktopBackendTest, PostsKeysByCodeOrUsage) {
    ASSERT_TRUE(backend.keyboard({.usage = 4, .down = true, .modifiers = KeyModifier::kShift}));
    ASSERT_TRUE(backend.keyboard({.vk = 36, .usage = 4, .down = true}));
    ASSERT_TRUE(backend.keyboard({.vk = 70000, .usage = 231}));
    ASSERT_TRUE(backend.keyboard({.vk = 1, .unicode = 0x1F600, .usage = 4}));
    EXPECT_THAT(desktop.take_posted(), ElementsAre("+0 with 1", "+36 with 0", "-54 with 0", "U+1F600"));

    const std::string unmapped =
        "CapabilityUnsupported { what: \"key event requires vk or mapped USB HID usage\" }";
    for (const std::uint16_t usage : {0, 3, 102, 223, 232, 65535}) {
        EXPECT_EQ(error(backend.keyboard({.usage = usage, .down = true})), unmapped) << usage;
    }
    EXPECT_EQ(error(backend.keyboard({.unicode = 0xDC00})),
              "CapabilityUnsupported { what: \"key event unicode codepoint is not a scalar value\" }");
    EXPECT_THAT(desktop.take_posted(), IsEmpty());
}

TEST_F(DesktopBackendTest, TurnsButtonStatesIntoEvents) {
    const struct {
        std::uint8_t buttons;
        std::vector<std::string> events;
    } steps[] = {
        {0, {"moved"}},
        {1, {"left down"}},
        {1, {"left dragged"}},
        {0, {"left up"}},
        {2, {"right down"}},
        {2, {"right dragged"}},
        {3, {"left down"}},
        {3, {"left dragged"}},
        {0, {"left up", "right up"}},
        {3, {"left down", "right down"}},
        {1, {"right up"}},
        {5, {"middle down"}},
        {1, {"middle up"}},
        {9, {"back down"}},
        {17, {"back up", "forward down"}},
        {1, {"forward up"}},
    };
    for (const auto& [buttons, events] : steps) {
        ASSERT_TRUE(backend.mouse({.x = 3, .y = 4, .buttons = buttons}));
        std::vector<std::string> expected;
        expected.reserve(events.size());
        for (const std::string& event : events) expected.push_back(event + " at 3,4");
        EXPECT_EQ(desktop.take_posted(), expected);
        EXPECT_EQ(backend.mouse_buttons(), buttons);
    }
    ASSERT_TRUE(backend.move_pointer(5, 6));
    EXPECT_THAT(desktop.take_posted(), ElementsAre("left dragged at 5,6"));
    EXPECT_EQ(backend.mouse_buttons(), 1);
}

TEST_F(DesktopBackendTest, ScrollsByWholePixelsAndCarriesTheRemainder) {
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(backend.scroll({.dx = 0.4}));
    ASSERT_TRUE(backend.scroll({.dy = 1}));
    ASSERT_TRUE(backend.scroll({.dx = 1e300}));
    EXPECT_THAT(desktop.take_posted(), ElementsAre("wheel 0,1", "wheel -1,0", "wheel 0,2147483647"));
    for (const double bad :
         {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
        EXPECT_EQ(error(backend.scroll({.dx = bad})),
                  "OsError { code: -1, detail: \"scroll delta is not finite\" }");
        EXPECT_FALSE(backend.scroll({.dy = bad}));
    }
    EXPECT_THAT(desktop.take_posted(), IsEmpty());
}

TEST_F(DesktopBackendTest, ReleasesAllHeldKeysAndButtons) {
    ASSERT_TRUE(backend.keyboard({.usage = 225, .down = true}));
    ASSERT_TRUE(backend.keyboard({.usage = 4, .down = true}));
    ASSERT_TRUE(backend.keyboard({.usage = 4, .down = false}));
    ASSERT_TRUE(backend.mouse({.x = 8, .y = 9, .buttons = 3}));
    desktop.take_posted();
    backend.release_keys();
    EXPECT_THAT(desktop.take_posted(), ElementsAre("-56 with 0"));
    backend.release_input();
    EXPECT_THAT(desktop.take_posted(), ElementsAre("left up at 8,9", "right up at 8,9"));
    backend.release_input();
    EXPECT_THAT(desktop.take_posted(), IsEmpty());
    {
        DesktopBackend forgotten(desktop.facilities());
        ASSERT_TRUE(forgotten.keyboard({.usage = 40, .down = true}));
    }
    EXPECT_THAT(desktop.take_posted(), ElementsAre("+36 with 0", "-36 with 0"));
}

TEST_F(DesktopBackendTest, ListsDisplaysAsThePlatformNamesThem) {
    const std::vector<DisplayInfo> displays = backend.list_displays().value();
    ASSERT_EQ(displays.size(), 2u);
    EXPECT_EQ(displays[0].id.text, "7");
    EXPECT_EQ(displays[0].name, "macOS Display 7");
    EXPECT_EQ(displays[0].scale, 2);
    EXPECT_TRUE(displays[0].primary && !displays[1].primary);
    EXPECT_EQ(base::debug(backend.system_info().granted_permissions), "[Screen, InputInject]");
}

TEST_F(DesktopBackendTest, RefusesUnsupportedCaptureRequests) {
    EXPECT_EQ(error(backend.start_video({"7"}, {.format = PixelFormat::Nv12})),
              "CapabilityUnsupported { what: \"macos capture currently emits Bgra8\" }");
    EXPECT_EQ(error(backend.start_video({"+7"}, {})),
              "DeviceUnavailable { detail: \"unknown macOS display id +7\" }");
    desktop.allowed = false;
    EXPECT_EQ(error(backend.start_video({"+7"}, {.format = PixelFormat::Nv12})),
              "PermissionDenied { resource: Screen }");
    EXPECT_EQ(error(backend.keyboard({})), "PermissionDenied { resource: InputInject }");
    EXPECT_EQ(error(backend.move_pointer(1, 1)), "PermissionDenied { resource: InputInject }");
    EXPECT_EQ(error(backend.touch({})),
              "CapabilityUnsupported { what: \"macOS has no native touch injection backend\" }");
}

class DesktopCaptureTest : public DesktopBackendTest {
 protected:
    void film(const std::string& display, std::uint32_t width, std::uint32_t height) {
        stream = backend.start_video({display}, {.width = width, .height = height, .frame_rate = 0}).value();
    }
    static CapturedFrame frame(std::uint32_t width, std::uint32_t height, std::uint8_t filling) {
        CapturedFrame frame;
        frame.pixels = std::make_shared<const Bytes>(std::size_t{4} * width * height, filling);
        frame.width = width;
        frame.height = height;
        return frame;
    }
    std::unique_ptr<VideoStream> stream;
};

TEST_F(DesktopCaptureTest, RepeatsTheLastFrameWithThePointersPosition) {
    film("7", 1920, 1080);
    EXPECT_EQ(desktop.frame_rate, 1u);
    EXPECT_EQ(error(stream->next_frame()),
              "OsError { code: -10002, detail: \"timed out waiting for ScreenCaptureKit frame\" }");

    desktop.frames.send(frame(1920, 1080, 1));
    desktop.place = {720, 450};
    const CapturedFrame first = stream->next_frame().value();
    EXPECT_EQ(first.cursor_position, std::pair(960, 540));

    desktop.place = {-5, 5000};
    for (int i = 0; i < 2; ++i) {
        const CapturedFrame again = stream->next_frame().value();
        EXPECT_EQ(again.pixels, first.pixels);
        EXPECT_EQ(again.cursor_position, std::pair(0, 1079));
    }
    EXPECT_EQ(stream->stats().frames_delivered, 1u);

    desktop.frames.send(fail(CaptureError(platform::capture_error::DeviceUnavailable{"it is gone"})));
    EXPECT_EQ(error(stream->next_frame()), "DeviceUnavailable { detail: \"it is gone\" }");
}

TEST_F(DesktopCaptureTest, ScalesFramesToTheRequestedSize) {
    film("9", 400, 300);
    desktop.place = {1440 + 400, -100 + 300};
    desktop.frames.send(frame(800, 600, 200));
    const CapturedFrame half = stream->next_frame().value();
    EXPECT_EQ(std::pair(half.width, half.height), std::pair(400u, 300u));
    EXPECT_EQ(*half.pixels, Bytes(4 * 400 * 300, 200));
    EXPECT_EQ(half.cursor_position, std::pair(200, 150));
    EXPECT_EQ(stream->next_frame()->pixels, half.pixels) << "an unchanged frame is scaled once";

    ASSERT_TRUE(stream->set_resolution(5000, 5000));
    EXPECT_EQ(stream->next_frame()->width, 800u) << "never larger than the display";

    desktop.list[1] = {
        .number = 9, .x = 0, .y = 0, .width = 300, .height = 200, .pixel_width = 300, .pixel_height = 200};
    desktop.place = {150, 100};
    desktop.frames.send(frame(300, 200, 1));
    EXPECT_EQ(stream->next_frame()->cursor_position, std::pair(150, 100))
        << "after the display size has changed";
}

}  // namespace
}  // namespace quillomar::host
