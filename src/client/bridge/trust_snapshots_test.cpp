/*
 * Runs signed snapshots and imported latches through the real checks, with the trust state in a
 * temporary folder. A helper builds snapshots that are valid at the time 1500, and the tests vary
 * the signer, the epoch or single fields. Each test starts without trust state, but its steps
 * build on each other, so their order matters.
 */
#include "client/bridge/trust_snapshots.h"

#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "canonical/signed_message.h"
#include "canonical/trust_snapshot.h"
#include "client/bridge/trust_state.h"
#include "client/testing/held_controller_key.h"
#include "transport/testing/keys.h"

namespace quillomar::client::bridge {
namespace {

struct TrustSnapshots : ::testing::Test {
    TrustSnapshots() { environment.set("QUILLOMAR_TRUST_STATE_DIR", folder.path()); }

    /// Signed by `signer`; the controllers are `signer` and `other`.
    static TrustSnapshotBundle snapshot(const ControllerKeyCustody& signer, const ControllerKeyCustody& other,
                                        std::uint64_t epoch, bool bootstrap = false) {
        // Must hold the same values as the bundle below, or the signature won't match. The signing
        // key isn't set yet, as the signed bytes don't cover it.
        canonical::TrustSnapshotBody body{
            .epoch = epoch,
            .version = 1,
            .account_id = "account-1",
            .acl_version = 5,
            .issued_at_ms = 1000,
            .expires_at_ms = 2000,
            .account_key_id = "key-1",
            .controller_keys = std::vector{signer.canonical_pubkey_bytes(), other.canonical_pubkey_bytes()}};
        const auto signature = signer.sign_document(body.kSchema, body.canonical_bytes().value()).value();
        return {.account_id = body.account_id,
                .epoch = epoch,
                .version = 1,
                .acl_version = 5,
                .issued_at_ms = 1000,
                .expires_at_ms = 2000,
                .account_key_id = body.account_key_id,
                .controller_pubkeys = {base::to_hex(signer.canonical_pubkey_bytes()),
                                       base::to_hex(other.canonical_pubkey_bytes())},
                .controller_pubkey_digests = {},
                .signer_pubkey = base::to_hex(signer.canonical_pubkey_bytes()),
                .signature = base::to_hex(signature),
                .now_ms = 1500,
                .bootstrap = bootstrap};
    }
    // Returns an empty string for an accepted snapshot, and checks on the way that the summary
    // agrees with the error.
    static std::string code(const TrustSnapshotBundle& bundle) {
        const auto result = trust_verify_snapshot(bundle);
        EXPECT_EQ(result.summary->result, result.error ? "FAIL" : "PASS");
        return result.error ? result.error->code : "";
    }

    const testing::HeldControllerKey one{testing::seed(1)}, two{testing::seed(2)}, three{testing::seed(3)};
    // Declared before `environment`, so the folder still exists when the variable is set and when
    // `environment` is destroyed.
    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
};

TEST_F(TrustSnapshots, EachIsVouchedForByTheOneBefore) {
    EXPECT_EQ(code(snapshot(one, two, 3)), "bootstrap_required");
    EXPECT_EQ(code(snapshot(one, two, 3, true)), "");
    EXPECT_EQ(trust_state()->latch->snapshot_epoch, 3u);
    EXPECT_EQ(code(snapshot(one, two, 3, true)), "bootstrap_not_allowed");
    // The trusted controllers are `one` and `two`, so listing itself in the snapshot doesn't help
    // `three`.
    EXPECT_EQ(code(snapshot(three, one, 4)), "untrusted_signer");
    EXPECT_EQ(code(snapshot(two, three, 4)), "");
    // `three` may sign now because the snapshot before named it. The same epoch 4 is accepted
    // again, since only a lower one is stale.
    EXPECT_EQ(code(snapshot(three, one, 4)), "");
    EXPECT_EQ(code(snapshot(three, one, 3)), "stale_snapshot");
}

TEST_F(TrustSnapshots, AlteredOrOldOnesAreRefusedAndChangeNothing) {
    ASSERT_EQ(code(snapshot(one, two, 3, true)), "");
    const auto before = trust_state();
    const auto altered = [&](auto&& alter) {
        // Valid until it is altered, because `one` is trusted and epoch 4 follows 3. Changes come
        // after signing, so codes other than "bad_signature" for signed fields show checks that
        // run earlier.
        TrustSnapshotBundle bundle = snapshot(one, two, 4);
        alter(bundle);
        return code(bundle);
    };
    EXPECT_EQ(altered([](auto& bundle) { bundle.version = 2; }), "bad_signature");
    EXPECT_EQ(altered([](auto& bundle) { bundle.now_ms = 2001; }), "expired");
    // Still between 1000 and 2000, but before 1500, when the last snapshot was accepted.
    EXPECT_EQ(altered([](auto& bundle) { bundle.now_ms = 1499; }), "rollback");
    EXPECT_EQ(altered([](auto& bundle) { bundle.acl_version = 4; }), "rollback");
    EXPECT_EQ(altered([](auto& bundle) { bundle.issued_at_ms.reset(); }), "missing_timestamp");
    // 126 digits are 63 bytes, one short of a signature.
    EXPECT_EQ(altered([](auto& bundle) { bundle.signature.resize(126); }), "invalid_bundle");
    EXPECT_EQ(altered([](auto& bundle) { bundle.controller_pubkeys.clear(); }), "invalid_bundle");
    EXPECT_EQ(altered([](auto& bundle) {
                  bundle.controller_pubkeys.clear();
                  // 64 digits make a well-formed digest, so parsing succeeds and verification
                  // refuses it.
                  bundle.controller_pubkey_digests = {std::string(64, '1')};
              }),
              "digest_only_controller_keys");
    EXPECT_EQ(trust_state(), before);
}

TEST_F(TrustSnapshots, AnImportedLatchOnlyRises) {
    TrustLatchBundle latch{
        .account_id = "account-1", .snapshot_epoch = 7, .last_trust_snapshot_sha256 = std::string(64, 'A')};
    // The digest is stored as bytes in between, so it comes back in lower case.
    EXPECT_EQ(trust_import_latch(latch)->latch->last_trust_snapshot_sha256, std::string(64, 'a'));
    latch.snapshot_epoch = 6;
    const auto lower = trust_import_latch(latch);
    EXPECT_EQ(lower.error(),
              (TrustBridgeErrorInfo{"rollback", "trust latch rollback: snapshot_epoch", "snapshot_epoch"}));
    // The epoch is still 6, which would be a rollback, so the account is compared first.
    latch.account_id = "account-2";
    EXPECT_EQ(trust_import_latch(latch).error().message, "trust latch account mismatch");
    EXPECT_EQ(trust_state()->latch->snapshot_epoch, 7u);
    // Epoch 8 is above the latch, but the import brought no controllers to check the signer
    // against.
    EXPECT_EQ(code(snapshot(one, two, 8)), "missing_verified_controller_set");
}

}  // namespace
}  // namespace quillomar::client::bridge
