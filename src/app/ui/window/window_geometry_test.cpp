#include "app/ui/window/window_geometry.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

TEST(WindowGeometry, FitsIntoTheCurrentScreens) {
    const std::vector<QRect> screens{{0, 0, 1920, 1050}, {1920, 0, 1280, 1000}};
    const struct {
        const char* what;
        QRect kept;
        std::optional<QRect> now;
    } cases[] = {
        {"the screens haven't changed", {100, 28, 1200, 800}, QRect(100, 28, 1200, 800)},
        {"the screen was larger", {200, 100, 3000, 1900}, QRect(0, 40, 1920, 1010)},
        {"most of the window is on the right screen", {1800, 900, 1000, 600}, QRect(1920, 400, 1000, 600)},
        {"only a corner is visible", {-1150, -700, 1200, 800}, QRect(0, 40, 1200, 800)},
        {"the screen is no longer connected", {4000, 0, 1200, 800}, std::nullopt},
        {"no position was saved", {}, std::nullopt},
    };
    for (const auto& [what, kept, now] : cases) EXPECT_EQ(fitting_window_frame(kept, screens), now) << what;
    EXPECT_EQ(fitting_window_frame({0, 0, 10, 10}, {}), std::nullopt);
}

}  // namespace
}  // namespace quillomar::app::testing
