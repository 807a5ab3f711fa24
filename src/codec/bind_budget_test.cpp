/*
 * Checks the budget at chosen instants, without waiting, and the detection of its marker in
 * errors.
 */
#include "codec/bind_budget.h"

#include <gtest/gtest.h>

namespace quillomar::codec {
namespace {

TEST(DecoderBindBudget, AllowsSixBindsPerTenSeconds) {
    DecoderBindBudget budget;
    const Instant start = Instant() + 1h;
    for (int second = 0; second < 6; ++second) EXPECT_TRUE(budget.try_charge_at(start + second * 1s));

    EXPECT_FALSE(budget.has_room_at(start + 9900ms));
    EXPECT_FALSE(budget.try_charge_at(start + 9900ms));
    // The charge made at second 0 is now exactly 10 s old and no longer counts. Those of seconds 1
    // to 5 still do, which leaves room for one.
    EXPECT_TRUE(budget.has_room_at(start + 10s));
    EXPECT_TRUE(budget.try_charge_at(start + 10s));
    EXPECT_FALSE(budget.try_charge_at(start + 10s));
}

TEST(DecoderBindBudget, RecognizesItsRefusalsByTheirMarker) {
    EXPECT_TRUE(is_bind_refusal(codec_error::DecodeFailed{"session: [bind-refused] more than 6"}));
    // The marker counts only in a DecodeFailed.
    EXPECT_FALSE(is_bind_refusal(codec_error::EncodeFailed{"[bind-refused]"}));
    EXPECT_FALSE(is_bind_refusal(codec_error::DecodeFailed{"refused"}));
}

}  // namespace
}  // namespace quillomar::codec
