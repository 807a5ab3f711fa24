/*
 * Tests which keys are admitted as snapshots, settings and floors change, and how the floors
 * themselves behave. The fixture starts in observe mode with one account, whose key signs what
 * store() writes; trusted() then evaluates all stored files anew. Floors raised by one call of
 * trusted() stay in the state files, so the order of steps within a test matters, and later
 * expectations often rest on what an earlier call accepted.
 */
#include "host/trust/trusted_controllers.h"

#include <thread>

#include "base/clock.h"
#include "host/admission/host_trust.h"
#include "host/trust/enrollment.h"
#include "host/trust/host_identity.h"
#include "host/trust/testing/account.h"
#include "host/trust/trust_floors.h"

namespace quillomar::host {
namespace {

using testing::access_entry;
using testing::Json;
using testing::KeyHolder;

const KeyHolder kAnn{10};
const KeyHolder kBen{11};
const KeyHolder kEve{12};

class TrustedControllers : public ::testing::Test {
 protected:
    TrustedControllers() {
        state.environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
        state.environment.set("QUILLOMAR_HOST_ACCOUNT_ID", "10000001");
        state.environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", account.hex());
    }

    /// Stores a snapshot with this controller only.
    void store(int version, std::uint64_t epoch, const KeyHolder& controller, std::uint64_t acl_version = 7) {
        Json body = testing::snapshot_body(version, base::unix_time_ms());
        body["epoch"] = epoch;
        // Version 4 has no ACL version, so the last argument of store() has no effect for it.
        // Version 2 lists bare keys, while 3 and 4 hold access entries.
        if (version < 4) body["acl_version"] = acl_version;
        if (version == 2) body["controller_pubkeys"] = {testing::hex_text(controller.canonical())};
        if (version == 3) body["controllers"] = {access_entry(controller)};
        if (version == 4) body["governance_controllers"] = {access_entry(controller)};
        state.write("trusted_controllers_v" + std::to_string(version),
                    testing::signed_snapshot(body, account));
    }

    static std::vector<crypto::Ed25519PublicKey> trusted() {
        std::vector<crypto::Ed25519PublicKey> keys;
        // value() throws if a setting is invalid, so tests of such errors call
        // current_trusted_controllers() directly.
        const TrustedControllerSet controllers = current_trusted_controllers().value();
        for (const TrustedControllerEntry& entry : controllers) keys.push_back(entry.key);
        return keys;
    }
    using Keys = std::vector<crypto::Ed25519PublicKey>;

    const KeyHolder account{1};
    testing::HostState state;
};

TEST_F(TrustedControllers, NewestSnapshotVersionTakesPrecedence) {
    // The blank item must be skipped and the repeated key merged, so that a single key is left.
    state.environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", kEve.hex() + ", ," + kEve.hex());
    EXPECT_EQ(trusted(), Keys{kEve.key});
    store(2, 5, kAnn);
    Keys both = {kAnn.key, kEve.key};
    // The tested code returns these keys sorted, so the expected list has to be sorted too.
    std::sort(both.begin(), both.end());
    EXPECT_EQ(trusted(), both);
    // Accepting version 2 must not create the ACL floor, or the key from the environment would be
    // dropped before any access list was accepted.
    EXPECT_EQ(load_acl_version_floor().state, TrustFloor::State::Absent);
    // All three snapshots have epoch 5, which equals the floor set by the first one and therefore
    // still passes.
    store(3, 5, kBen);
    EXPECT_EQ(trusted(), Keys{kBen.key});
    store(4, 5, kAnn);
    EXPECT_EQ(trusted(), Keys{kAnn.key});

    // Once an access list has been accepted, keys from the environment and from version 1 are ignored.
    std::filesystem::remove(state.file("trusted_controllers_v4"));
    std::filesystem::remove(state.file("trusted_controllers_v3"));
    EXPECT_EQ(trusted(), Keys{kAnn.key}) << "only version 2 applies, not the key from the environment";
    std::filesystem::remove(state.file("trusted_controllers_v2"));
    EXPECT_EQ(trusted(), Keys{});
}

TEST_F(TrustedControllers, RejectSnapshotsOlderThanTheFloor) {
    store(4, 9, kAnn);
    EXPECT_EQ(trusted(), Keys{kAnn.key});
    EXPECT_EQ(state.read("trust_snapshot_floor"), "9");
    store(4, 8, kEve);
    EXPECT_EQ(trusted(), Keys{});
    // The refused version 4 is still stored, yet version 3 is tried after it and passes, because
    // its epoch equals the floor of 9. Accepting it creates the ACL floor.
    store(3, 9, kBen, 7);
    EXPECT_EQ(trusted(), Keys{kBen.key});
    EXPECT_EQ(state.read("trust_acl_version_floor"), "7");
    store(3, 10, kEve, 6);
    EXPECT_EQ(trusted(), Keys{});
    store(2, 10, kEve, 6);
    // Version 3 must go, because its refusal would end the search before version 2 is read.
    std::filesystem::remove(state.file("trusted_controllers_v3"));
    EXPECT_EQ(trusted(), Keys{});
    // Both snapshots with epoch 10 failed on their ACL version before the epoch floor was raised,
    // so it is still 9.
    EXPECT_EQ(state.read("trust_snapshot_floor"), "9");
}

TEST_F(TrustedControllers, DamagedAclFloorLocksAllControllersOut) {
    state.environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", kEve.hex());
    state.write("trust_acl_version_floor", "abc");
    store(2, 5, kAnn);
    // The search stops at the damaged floor, so neither version 2 nor the key from the environment
    // is used.
    EXPECT_EQ(trusted(), Keys{});
    store(3, 5, kAnn);
    EXPECT_EQ(trusted(), Keys{});
    EXPECT_EQ(state.read("trust_acl_version_floor"), "abc") << "the damaged file must not be overwritten";
    // Version 4 is accepted without a look at the ACL floor, so damage to that floor doesn't block
    // it.
    store(4, 5, kAnn);
    EXPECT_EQ(trusted(), Keys{kAnn.key});
}

TEST_F(TrustedControllers, DamagedEpochFloorRejectsEverySnapshot) {
    state.environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", kEve.hex());
    // Files from earlier rounds stay in place, so in the last round all three versions are stored
    // and must be refused together.
    for (const int version : {2, 3, 4}) {
        store(version, 5, kAnn);
        state.write("trust_snapshot_floor", "abc");
        EXPECT_EQ(trusted(), Keys{}) << version;
        // A missing floor is absent, not damaged. The same stored files now yield controllers,
        // which shows that the damage alone had shut them out.
        std::filesystem::remove(state.file("trust_snapshot_floor"));
        EXPECT_NE(trusted(), Keys{}) << version;
    }
}

TEST_F(TrustedControllers, InvalidSettingIsAnError) {
    // The length of 64 is right, so only the final "g" can cause the error.
    state.environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", std::string(63, 'a') + "g");
    EXPECT_EQ(current_trusted_controllers().error(), "trusted controller key contains non-hex characters");
    // A valid ACL floor means that access lists have been accepted, so the invalid setting above
    // is skipped.
    state.write("trust_acl_version_floor", "7");
    EXPECT_EQ(trusted(), Keys{}) << "no longer read";
    // These keys are read before the floors are looked at, so their error still shows.
    state.environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", "ab");
    EXPECT_EQ(current_trusted_controllers().error(),
              "trusted controller key must be 32 raw bytes encoded as 64 hex chars");
}

TEST_F(TrustedControllers, Version1IsIgnoredIfVersion2IsRequired) {
    const std::uint64_t now = base::unix_time_ms();
    // The signature covers this text and not the JSON, so the account, times and key must be the
    // same in both.
    std::string text = "ZQ-trusted-controllers-v1\n10000001\n" + std::to_string(now) + "\n" +
                       std::to_string(now + 60'000) + "\n" + kAnn.hex();
    Json file = {{"account_id", "10000001"},
                 {"controller_pubkeys", {kAnn.hex()}},
                 {"issued_at_ms", now},
                 {"expires_at_ms", now + 60'000},
                 {"signature", base::to_base64(account.sign(bytes_of(text)))}};
    state.write("trusted_controllers", file.dump());
    // Version 1 has no verification keys yet, and the account's key in the setting for newer
    // snapshots doesn't count for it.
    EXPECT_EQ(trusted(), Keys{});
    state.environment.set("QUILLOMAR_TRUST_SNAPSHOT_VERIFY_PUBKEYS_HEX", account.hex());
    EXPECT_EQ(trusted(), Keys{kAnn.key});
    state.environment.set("QUILLOMAR_TRUST_SNAPSHOT_REQUIRE_V2", "yes");
    EXPECT_EQ(trusted(), Keys{kAnn.key}) << "valid until the first snapshot with an epoch";
    // Takes the place of an accepted snapshot: with a floor above 0, the requirement comes into
    // force.
    raise_epoch_floor(1);
    EXPECT_EQ(trusted(), Keys{});
    state.environment.unset("QUILLOMAR_TRUST_SNAPSHOT_REQUIRE_V2");
    // Version 1 is allowed again at this point, so the empty result is due to the unparsable file.
    state.write("trusted_controllers", "{");
    EXPECT_EQ(trusted(), Keys{});
}

TEST_F(TrustedControllers, EnforcedModeRequiresAnEnrolledHostAndItsSigner) {
    state.environment.unset("QUILLOMAR_HOST_TRUST_BINDING_MODE");
    state.environment.set("QUILLOMAR_HOST_ACCOUNT_NUMBER", "10000001");
    const KeyHolder other_signer{2};
    // Both signers are listed, so the empty set at the end comes from the binding and not from an
    // unlisted key.
    state.environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX",
                          other_signer.hex() + "," + account.hex());
    state.environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", kEve.hex());
    store(4, 5, kAnn);
    auto host = load_host_identity().value();
    EXPECT_EQ(trusted(), Keys{});
    EXPECT_EQ(HostTrust::load()->check_enrolled().error(),
              "host not enrolled (enrollment_binding_missing): no controller is admitted");

    const std::uint64_t now = base::unix_time_ms();
    auto enroll = [&](const KeyHolder& signer) {
        Json binding = {{"version", 1},
                        {"account_id", "10000001"},
                        {"account_key_id", "ak-1"},
                        {"authorizing_decision_id", "decision-1"},
                        {"host_id", host.device_id},
                        {"host_pubkey_sha256",
                         testing::hex_text(crypto::default_suite().transcript_hash(host.public_key))},
                        {"host_key_generation", 1},
                        {"issued_at_ms", now},
                        {"not_before_ms", now},
                        {"not_after_ms", now + 60'000}};
        Bytes body = canonical::encode_canonical(testing::document_of(binding)).value();
        Bytes message = canonical::signed_message("ZQ-host-enrollment-binding-v1", body);
        // A failed ASSERT_TRUE leaves only this lambda, so the test goes on and the expectations
        // after the call are still checked.
        ASSERT_TRUE(store_enrollment_binding({body, signer.sign(message)}, now));
    };
    enroll(account);
    EXPECT_EQ(trusted(), Keys{kAnn.key});
    EXPECT_TRUE(HostTrust::load()->check_enrolled());
    EXPECT_EQ(HostTrust::load()->controllers.size(), 1U);
    enroll(other_signer);
    EXPECT_EQ(trusted(), Keys{}) << "the snapshot is signed by another key than the binding";
}

TEST_F(TrustedControllers, FloorsNeverDecrease) {
    state.write("trust_snapshot_floor", " 12\n");
    EXPECT_EQ(load_epoch_floor().value, 12U);
    // The two threads race on purpose: if reading and writing the floor were not one step, 20
    // could overwrite 30.
    std::thread one([] { raise_epoch_floor(20); });
    std::thread other([] { raise_epoch_floor(30); });
    one.join();
    other.join();
    raise_epoch_floor(7);
    EXPECT_EQ(load_epoch_floor().value, 30U);
    // Blanks around the number were accepted above, but a trailing letter makes the floor damaged.
    // Raising it must then leave the file alone, as writing 50 would hide that the earlier bound
    // was lost.
    state.write("trust_snapshot_floor", "12a");
    EXPECT_TRUE(load_epoch_floor().damaged());
    raise_epoch_floor(50);
    EXPECT_EQ(state.read("trust_snapshot_floor"), "12a");

    // A directory under this name exists but can't be read as a file, which must count as damaged
    // and not as absent.
    std::filesystem::create_directories(state.file("trust_acl_version_floor"));
    EXPECT_TRUE(load_acl_version_floor().damaged());
    EXPECT_EQ(raise_acl_version_floor(3).error(), "ACL-version floor exists but is corrupt/unreadable");
}

}  // namespace
}  // namespace quillomar::host
