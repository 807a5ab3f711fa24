#include "platform/captured_frame.h"

#include <gtest/gtest.h>

namespace quillomar::platform {
namespace {

TEST(DirtyRects, AreMergedWithoutLosingChanges) {
    std::vector<DirtyRect> parts;
    add_dirty_rect(parts, {10, 10, 20, 20});
    add_dirty_rect(parts, {12, 12, 5, 5});
    EXPECT_EQ(base::debug(parts), "[DirtyRect { x: 10, y: 10, width: 20, height: 20 }]");
    add_dirty_rect(parts, {5, 5, 30, 30});
    EXPECT_EQ(base::debug(parts), "[DirtyRect { x: 5, y: 5, width: 30, height: 30 }]");
    for (std::uint32_t i = 0; i < 1000; ++i) add_dirty_rect(parts, {2 * i, 100, 1, 1});
    EXPECT_LE(parts.size(), 64U);
    EXPECT_EQ(base::debug(bounding_rect(parts)), "DirtyRect { x: 0, y: 5, width: 1999, height: 96 }");
}

TEST(CapturedFrame, IncludesTheChangesOfSkippedFrames) {
    const auto next = [](const CapturedFrame& before, std::uint32_t changed) {
        CapturedFrame frame;
        frame.pixels = std::make_shared<const Bytes>();
        frame.dirty_rects = {{changed, 0, 1, 1}};
        frame.changed_from = before.pixels.get();
        return frame;
    };
    const CapturedFrame seen = next({}, 0), second = next(seen, 2), third = next(second, 3);
    EXPECT_FALSE(third.changes_since(seen.pixels.get()));

    CapturedFrame joined = third;
    joined.merge_skipped_changes(second);
    ASSERT_TRUE(joined.changes_since(seen.pixels.get()));
    EXPECT_EQ(
        base::debug(*joined.dirty_rects),
        "[DirtyRect { x: 3, y: 0, width: 1, height: 1 }, DirtyRect { x: 2, y: 0, width: 1, height: 1 }]");

    CapturedFrame again = third;  // as returned for a display that doesn't change
    again.merge_skipped_changes(joined);
    EXPECT_EQ(base::debug(again.dirty_rects), base::debug(joined.dirty_rects));
    EXPECT_TRUE(again.changes_since(seen.pixels.get()));

    CapturedFrame after_a_gap = next(third, 4);
    after_a_gap.merge_skipped_changes(second);
    EXPECT_FALSE(after_a_gap.dirty_rects);
}

}  // namespace
}  // namespace quillomar::platform
