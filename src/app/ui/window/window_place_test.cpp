#include "app/ui/window/window_place.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

TEST(WindowPlace, FitsIntoTheScreensOfToday) {
    const std::vector<QRect> screens{{0, 0, 1920, 1050}, {1920, 0, 1280, 1000}};
    const struct {
        const char* what;
        QRect kept;
        std::optional<QRect> now;
    } cases[] = {
        {"it is where it was", {100, 28, 1200, 800}, QRect(100, 28, 1200, 800)},
        {"it was on a larger screen", {200, 100, 3000, 1900}, QRect(0, 40, 1920, 1010)},
        {"most of it lies on the right one", {1800, 900, 1000, 600}, QRect(1920, 400, 1000, 600)},
        {"only a corner was left", {-1150, -700, 1200, 800}, QRect(0, 40, 1200, 800)},
        {"its screen is gone", {4000, 0, 1200, 800}, std::nullopt},
        {"none was kept", {}, std::nullopt},
    };
    for (const auto& [what, kept, now] : cases) EXPECT_EQ(fitting_window_frame(kept, screens), now) << what;
    EXPECT_EQ(fitting_window_frame({0, 0, 10, 10}, {}), std::nullopt);
}

}  // namespace
}  // namespace quillomar::app::testing
