#include "host/video/spare_encoder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace quillomar::host {
namespace {

constexpr codec::Size kSize{64, 48}, kOther{32, 16};

TEST(SpareEncoder, IsBuiltOnceHoweverManyControllersCome) {
    const auto count = std::make_shared<std::atomic<int>>(0);
    SpareEncoder spare([count](codec::Size) { return fail(fmt::format("encoder {}", ++*count)); });
    const auto taken = [&](codec::Size size) { return spare.take(size).error(); };
    const Instant start{};
    for (int i = 0; i < 100; ++i) spare.prepare(kSize, start + i * 1ms);
    EXPECT_EQ(taken(kSize), "encoder 1");
    EXPECT_EQ(taken(kSize), "encoder 2") << "one that wasn't prepared";

    spare.prepare(kSize, start);
    while (*count < 3) std::this_thread::yield();
    EXPECT_EQ(taken(kOther), "encoder 4");
    spare.tidy(start + SpareEncoder::kKept - 1ms);
    EXPECT_EQ(taken(kSize), "encoder 3");

    spare.prepare(kSize, start);
    while (*count < 5) std::this_thread::yield();
    spare.tidy(start + SpareEncoder::kKept);
    EXPECT_EQ(taken(kSize), "encoder 6") << "nobody had wanted it in time";
}

}  // namespace
}  // namespace quillomar::host
