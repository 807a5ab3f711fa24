#include "host/video/spare_encoder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace quillomar::host {
namespace {

const RebuildTarget kTarget{.display = {}, .size = {64, 48}}, kOther{.display = {}, .size = {32, 16}};

TEST(SpareEncoder, IsCreatedOnceForAnyNumberOfControllers) {
    const auto count = std::make_shared<std::atomic<int>>(0);
    SpareEncoder spare([count](const RebuildTarget&) { return fail(fmt::format("encoder {}", ++*count)); });
    const auto taken = [&](const RebuildTarget& target) { return spare.take(target).error(); };
    const Instant start{};
    for (int i = 0; i < 100; ++i) spare.prepare(kTarget, start + i * 1ms);
    EXPECT_EQ(taken(kTarget), "encoder 1");
    EXPECT_EQ(taken(kTarget), "encoder 2") << "not prepared in advance";

    spare.prepare(kTarget, start);
    while (*count < 3) std::this_thread::yield();
    EXPECT_EQ(taken(kOther), "encoder 4");
    spare.release_expired(start + SpareEncoder::kLifetime - 1ms);
    EXPECT_EQ(taken(kTarget), "encoder 3");

    spare.prepare(kTarget, start);
    while (*count < 5) std::this_thread::yield();
    spare.release_expired(start + SpareEncoder::kLifetime);
    EXPECT_EQ(taken(kTarget), "encoder 6") << "the prepared encoder has expired";
}

}  // namespace
}  // namespace quillomar::host
