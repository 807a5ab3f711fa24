#include "app/ui/controls/popover.h"

#include <gtest/gtest.h>

namespace quillomar::app::testing {
namespace {

TEST(PopoverTest, OpensWhereThereIsEnoughSpace) {
    constexpr QSize kWindow(1000, 700);
    // A popover needs 181 pixels below the gap.
    EXPECT_FALSE(popover_position(kWindow, {400, 490, 100, 22}, 200).below);
    EXPECT_TRUE(popover_position(kWindow, {400, 489, 100, 22}, 200).below);

    struct Case {
        int anchor;
        int left;
        int arrow;
    };
    for (const auto& [anchor, left, arrow] : {Case{400, 350, 100}, Case{940, 790, 185}, Case{-40, 10, 15}}) {
        const PopoverPosition place = popover_position(kWindow, {anchor, 100, 100, 22}, 200);
        EXPECT_EQ(place.left, left) << anchor;
        EXPECT_EQ(place.arrow, arrow) << anchor;
    }
}

}  // namespace
}  // namespace quillomar::app::testing
