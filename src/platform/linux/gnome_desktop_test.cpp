#include "platform/linux/gnome_desktop.h"

#include <gtest/gtest.h>

#include "base/testing/eventually.h"
#include "platform/testing/gnome_desktop.h"
#include "platform/testing/test_window.h"

namespace quillomar::platform {
namespace {

using testing::TestWindow;

/// Returns the pixel as 0xRRGGBB.
std::uint32_t pixel(const CapturedFrame& frame, std::size_t x, std::size_t y) {
    const std::uint8_t* bgra = &frame.pixels->at(4 * (y * frame.width + x));
    return static_cast<std::uint32_t>(bgra[2] << 16 | bgra[1] << 8 | bgra[0]);
}

void rotate_display() {
    Bus bus = Bus::session().value();
    constexpr BusObject kConfig{"org.gnome.Mutter.DisplayConfig", "/org/gnome/Mutter/DisplayConfig",
                                "org.gnome.Mutter.DisplayConfig"};
    const BusMessage state = bus.call(kConfig, "GetCurrentState", Bus::Start::No, 5s, "").value();
    std::uint32_t serial = 0;
    sd_bus_message_read(state.get(), "u", &serial);
    constexpr std::uint32_t kTemporarily = 1, kBy90Degrees = 1;
    const auto applied =
        bus.call(kConfig, "ApplyMonitorsConfig", Bus::Start::No, 5s, "uua(iiduba(ssa{sv}))a{sv}", serial,
                 kTemporarily, 1, 0, 0, 1.0, kBy90Degrees, 1, 1, "Meta-0", "640x480@60.000", 0, 0);
    ASSERT_TRUE(applied) << applied.error().reason;
}

TEST(GnomeDesktop, IsCapturedAndControlled) {
    testing::GnomeDesktop gnome("640x480");
    TestWindow window(640, 480);
    window.fill(0, 0, 640, 480, 0x102030);
    const Desktop desktop = own_desktop();
    ASSERT_TRUE(desktop.screens->permitted());
    const Display display = desktop.screens->displays().value().at(0);
    EXPECT_EQ(std::pair(display.width, display.height), std::pair(640u, 480u));
    const auto capture =
        desktop.screens->capture(display.number, {.frame_rate = 60, .include_cursor = false}).value();
    CapturedFrame frame;
    const auto next_frame_until = [&](auto&& done) {
        const Instant deadline = base::monotonic_now() + testing::kTimeout;
        while (!frame.pixels || !done()) {
            auto next = capture->next_frame(deadline).value();
            ASSERT_LT(base::monotonic_now(), deadline);
            if (next) frame = *std::move(next);
        }
    };

    next_frame_until([&] { return pixel(frame, 320, 240) == 0x102030; });
    window.fill(200, 300, 20, 5, 0xFF8001);
    next_frame_until([&] { return pixel(frame, 219, 304) == 0xFF8001; });
    ASSERT_TRUE(frame.dirty_rects);
    EXPECT_TRUE(contains(bounding_rect(*frame.dirty_rects), {200, 300, 20, 5}));
    EXPECT_LT(bounding_rect(*frame.dirty_rects).height, 480u) << "the rest hasn't changed";

    EXPECT_TRUE(desktop.input->pointer(PointerEvent::LeftDown, 300, 200));
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::LeftUp, 310, 210));
    EXPECT_EQ(window.events(2), (std::vector<std::string>{"+1", "-1"}));
    EXPECT_EQ(std::pair(window.pointer_x(), window.pointer_y()), std::pair(310, 210));
    EXPECT_TRUE(testing::eventually("the pointer's position", [&] {
        const auto position = desktop.pointer->position();
        return position && position->x == 310 && position->y == 210;
    }));

    TestWindow editor(200, 100, true);
    constexpr std::uint16_t kA = 0;
    for (const std::uint8_t modifiers : {std::uint8_t{0}, KeyModifier::kCapsLock, std::uint8_t{0}}) {
        EXPECT_TRUE(desktop.input->key(kA, true, modifiers));
        EXPECT_TRUE(desktop.input->key(kA, false, modifiers));
    }
    EXPECT_TRUE(desktop.input->text(U'+'));
    EXPECT_EQ(editor.typed(4), "aAa+");

    rotate_display();
    next_frame_until([&] { return frame.width == 480 && frame.height == 640; });
    EXPECT_TRUE(desktop.input->pointer(PointerEvent::Moved, 100, 600)) << "in the new session";

    gnome.end();
    std::expected<std::optional<CapturedFrame>, CaptureError> last;
    while (last) last = capture->next_frame(base::monotonic_now() + testing::kTimeout);
    EXPECT_TRUE(std::holds_alternative<capture_error::DeviceUnavailable>(last.error()));
    EXPECT_FALSE(desktop.screens->displays());
}

}  // namespace
}  // namespace quillomar::platform
