#include "base/parallel_for.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace quillomar::base {
namespace {

TEST(ParallelFor, CoversEachRowOnceWithConcurrentCallers) {
    static constexpr std::size_t kRows = 1003, kMinRows = 100;
    std::vector<std::jthread> callers;
    callers.reserve(6);
    for (int caller = 0; caller < 6; ++caller) {
        callers.emplace_back([] {
            for (int round = 0; round < 200; ++round) {
                std::vector<int> done(kRows);
                parallel_for(kRows, kMinRows, [&](std::size_t first, std::size_t last) {
                    EXPECT_GE(last - first, kMinRows);
                    for (std::size_t row = first; row < last; ++row) ++done[row];
                });
                EXPECT_EQ(done, std::vector<int>(kRows, 1));
            }
        });
    }
}

}  // namespace
}  // namespace quillomar::base
