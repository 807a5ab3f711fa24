#include "client/trust/trust_snapshots.h"

#include <gtest/gtest.h>

#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "client/testing/in_memory_controller_key.h"
#include "client/trust/trust_state.h"
#include "transport/testing/keys.h"

namespace quillomar::client {
namespace {

using canonical::TrustSnapshotBody;

struct TrustSnapshots : ::testing::Test {
    TrustSnapshots() { environment.set("QUILLOMAR_TRUST_STATE_DIR", folder.path()); }

    /// Returns a snapshot that `signer` has signed. Its controllers are `signer` and `other`.
    static TrustSnapshotBody snapshot(const ControllerKeyCustody& signer, const ControllerKeyCustody& other,
                                      std::uint64_t epoch) {
        TrustSnapshotBody body{
            .epoch = epoch,
            .version = 1,
            .account_id = "account-1",
            .acl_version = 5,
            .issued_at_ms = 1000,
            .expires_at_ms = 2000,
            .account_key_id = "key-1",
            .controller_keys = std::vector{signer.canonical_pubkey_bytes(), other.canonical_pubkey_bytes()},
            .signing_key = signer.canonical_pubkey_bytes()};
        body.signature = signer.sign_document(body.kSchema, body.canonical_bytes().value()).value();
        return body;
    }
    static std::string refusal(const TrustSnapshotBody& snapshot, bool bootstrap = false,
                               std::uint64_t now_ms = 1500) {
        const auto accepted = accept_trust_snapshot(snapshot, bootstrap, now_ms);
        return accepted ? "" : accepted.error().code;
    }

    const testing::InMemoryControllerKey one{testing::seed(1)}, two{testing::seed(2)},
        three{testing::seed(3)};
    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
};

TEST_F(TrustSnapshots, EachIsSignedByAKeyOfThePreviousOne) {
    EXPECT_EQ(refusal(snapshot(one, two, 3)), "bootstrap_required");
    EXPECT_EQ(refusal(snapshot(one, two, 3), true), "");
    EXPECT_EQ(trust_state()->latch->snapshot_epoch, 3u);
    EXPECT_EQ(refusal(snapshot(one, two, 3), true), "bootstrap_not_allowed");
    EXPECT_EQ(refusal(snapshot(three, one, 4)), "untrusted_signer");
    EXPECT_EQ(refusal(snapshot(two, three, 4)), "");
    EXPECT_EQ(refusal(snapshot(three, one, 4)), "");
    EXPECT_EQ(refusal(snapshot(three, one, 3)), "stale_snapshot");
}

TEST_F(TrustSnapshots, AlteredOrOldOnesAreRejectedWithoutEffect) {
    ASSERT_EQ(refusal(snapshot(one, two, 3), true), "");
    const auto before = trust_state();
    const TrustSnapshotBody next = snapshot(one, two, 4);
    const auto altered = [&](auto&& alter) {
        TrustSnapshotBody body = next;
        alter(body);
        return refusal(body);
    };
    EXPECT_EQ(refusal(next, false, 2001), "expired");
    EXPECT_EQ(refusal(next, false, 1499), "rollback");
    EXPECT_EQ(altered([](auto& body) { body.version = 2; }), "bad_signature");
    EXPECT_EQ(altered([](auto& body) { body.acl_version = 4; }), "rollback");
    EXPECT_EQ(altered([](auto& body) { body.issued_at_ms.reset(); }), "missing_timestamp");
    EXPECT_EQ(altered([](auto& body) { body.controller_keys = std::vector<crypto::Hash>(1); }),
              "digest_only_controller_keys");
    EXPECT_EQ(trust_state(), before);
}

TEST_F(TrustSnapshots, ImportedLatchNeverDecreases) {
    TrustLatchBundle latch{
        .account_id = "account-1", .snapshot_epoch = 7, .last_trust_snapshot_sha256 = std::string(64, 'A')};
    EXPECT_EQ(import_trust_latch(latch)->last_trust_snapshot_sha256, std::string(64, 'a'));
    latch.snapshot_epoch = 6;
    EXPECT_EQ(import_trust_latch(latch).error(),
              (TrustBridgeErrorInfo{"rollback", "trust latch rollback: snapshot_epoch", "snapshot_epoch"}));
    latch.account_id = "account-2";
    EXPECT_EQ(import_trust_latch(latch).error().message, "trust latch account mismatch");
    latch.last_trust_snapshot_sha256.pop_back();
    EXPECT_EQ(import_trust_latch(latch).error().code, "invalid_bundle");
    EXPECT_EQ(trust_state()->latch->snapshot_epoch, 7u);
    EXPECT_EQ(refusal(snapshot(one, two, 8)), "missing_verified_controller_set");
}

}  // namespace
}  // namespace quillomar::client
