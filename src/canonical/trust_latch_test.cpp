/*
 * Offers one latch several candidates that fail for different reasons, checks that it stayed as it
 * was, then has it accept a higher one.
 */
#include "canonical/trust_latch.h"

#include <gtest/gtest.h>

namespace quillomar::canonical {
namespace {

TEST(LocalTrustLatch, RejectedUpdateChangesNothing) {
    LocalTrustLatch latch{.account_id = "ann", .owner_generation = 2, .acl_version = 5, .updated_at_ms = 100};
    const LocalTrustLatch before = latch;

    LocalTrustLatch candidate = latch;
    candidate.acl_version = 4;
    candidate.updated_at_ms = 99;
    EXPECT_EQ(base::debug(latch.try_raise(candidate)), "Err(Rollback(\"acl_version\"))");
    // Now acl_version rises from 5 to 6, which leaves updated_at_ms, 99 against 100, as the only
    // decrease.
    candidate.acl_version = 6;
    EXPECT_EQ(base::debug(latch.try_raise(candidate)), "Err(Rollback(\"updated_at_ms\"))");
    candidate.updated_at_ms = 101;
    candidate.account_id = "bob";
    EXPECT_EQ(base::debug(latch.try_raise(candidate)), "Err(AccountMismatch)");
    EXPECT_EQ(latch, before);

    candidate.account_id = "ann";
    candidate.last_trust_snapshot_sha256 = "07";
    EXPECT_TRUE(latch.try_raise(candidate));
    EXPECT_EQ(latch, candidate);
    // The same state is accepted again, because equal counters are no decrease.
    EXPECT_TRUE(latch.try_raise(candidate));
}

}  // namespace
}  // namespace quillomar::canonical
