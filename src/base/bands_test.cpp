/*
 * Checks from six threads at once that in_bands() visits each row exactly once.
 */
#include "base/bands.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace quillomar::base {
namespace {

TEST(Bands, CoverEachRowOnceWithConcurrentCallers) {
    // 1003 isn't divisible by 2, 3 or 4, so that several bands never come out even.
    static constexpr std::size_t kRows = 1003, kLeast = 100;
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 6; ++caller) {
        callers.emplace_back([] {
            for (int round = 0; round < 200; ++round) {
                // Bands may write to different elements at the same time, which std::vector<bool>
                // wouldn't allow.
                std::vector<int> done(kRows);
                in_bands(kRows, kLeast, [&](std::size_t first, std::size_t last) {
                    EXPECT_GE(last - first, kLeast);
                    for (std::size_t row = first; row < last; ++row) ++done[row];
                });
                EXPECT_EQ(done, std::vector<int>(kRows, 1));
            }
        });
    }
}

}  // namespace
}  // namespace quillomar::base
