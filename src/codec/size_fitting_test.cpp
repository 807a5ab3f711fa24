/*
 * Checks the size rules with fixed examples, mostly at their edges: tiny sides, odd sides, zero
 * limits and sizes beyond the maximum.
 */
#include "codec/size_fitting.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(SizeFitting, KeepsTheAspectRatioAndReturnsEncodableSizes) {
    struct Case {
        Size size, limit, expected;
    };
    // {1001, 1} shows that a side below the minimum is raised to 16 at the cost of the
    // proportions; a limit of {0, 0} counts as {16, 16}.
    const Case cases[] = {
        {{3840, 2160}, {1920, 1080}, {1920, 1080}}, {{1001, 1}, {1000, 1000}, {1000, 16}},
        {{1920, 1080}, {3840, 2160}, {1920, 1080}}, {{1366, 769}, {3000, 3000}, {1366, 768}},
        {{9000, 9000}, {9000, 9000}, {7680, 7680}}, {{1920, 1080}, {0, 0}, {16, 16}},
        {{1920, 0}, {100, 100}, {1920, 0}},
    };
    for (const Case& c : cases)
        EXPECT_EQ(fit_size_within(c.size, c.limit), c.expected) << base::debug(c.size);
    // A native size isn't even rounded to even sides.
    EXPECT_EQ(fit_capture_size({3841, 2161}, {1920, 1080}, true), (Size{3841, 2161}));
    EXPECT_EQ(fit_capture_size({3840, 2160}, {1920, 1080}, false), (Size{1920, 1080}));
}

TEST(SizeFitting, LimitsTheLongerSideOnly) {
    EXPECT_EQ(limit_long_edge({2560, 1600}, 1920), (LimitedSize{{1920, 1200}, true}));
    EXPECT_EQ(limit_long_edge({1600, 2560}, 1920), (LimitedSize{{1200, 1920}, true}));
    EXPECT_EQ(limit_long_edge({2560, 1601}, 2560), (LimitedSize{{2560, 1601}, false}));
    // The cap of 1367 counts as 1368.
    EXPECT_EQ(limit_long_edge({1368, 770}, 1367), (LimitedSize{{1368, 770}, false}));
}

}  // namespace
}  // namespace quillomar::codec
