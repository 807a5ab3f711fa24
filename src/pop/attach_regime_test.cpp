#include "pop/attach_regime.h"

#include <gtest/gtest.h>

namespace quillomar::pop {
namespace {

crypto::Ed25519PublicKey key(std::uint8_t fill) {
    crypto::Ed25519PublicKey key;
    key.fill(fill);
    return key;
}

AdmittedSnapshot snapshot() {
    AdmittedSnapshot snapshot;
    snapshot.governance_controllers = {{key(1), {}, true}, {key(2), {"other"}, false}, {key(9), {}, true}};
    snapshot.device_grants = {
        {{key(3), {"host"}, false}, 1'500}, {{key(4), {"other"}, false}, 9'000}, {{key(9), {}, true}, 9'000}};
    snapshot.issued_at_ms = 1'000;
    snapshot.expires_at_ms = 61'000;
    return snapshot;
}

TEST(AttachRegime, OnlyControllersInTheSnapshotReachTheHost) {
    struct Case {
        std::uint8_t controller;
        std::uint64_t now_ms;
        std::string_view reason;
    };
    for (const Case& c : {Case{1, 1'000, ""},
                          {1, 60'999, ""},
                          {1, 999, "snapshot_not_yet_valid"},
                          {1, 61'000, "snapshot_expired"},
                          {2, 2'000, "governance_host_not_in_acl"},
                          {3, 1'499, ""},
                          {3, 1'500, "grant_expired"},
                          {4, 2'000, "device_host_not_in_acl"},
                          {5, 2'000, "controller_not_authorized"},
                          {9, 2'000, "key_in_both_segments"}}) {
        EXPECT_EQ(authorize_controller(snapshot(), key(c.controller), "host", c.now_ms), c.reason)
            << int{c.controller} << " at " << c.now_ms;
    }
}

TEST(AttachRegime, SnapshotLastsUpToAMinuteAndNeedsGovernance) {
    AdmittedSnapshot longer = snapshot();
    ++longer.expires_at_ms;
    EXPECT_EQ(authorize_controller(longer, key(1), "host", 2'000), "snapshot_lifetime_exceeded");
    AdmittedSnapshot none = snapshot();
    none.governance_controllers.clear();
    EXPECT_EQ(authorize_controller(none, key(3), "host", 1'200), "empty_governance");
}

TEST(AttachRegime, FingerprintDoesntDependOnKeyOrder) {
    const std::string two = authorized_set_sha16(TrustedControllers{{key(1), key(2)}});
    EXPECT_EQ(two.size(), 16u);
    EXPECT_EQ(two, authorized_set_sha16(TrustedControllers{{key(2), key(1)}}));
    EXPECT_NE(two, authorized_set_sha16(RendezvousOnly{}));
}

}  // namespace
}  // namespace quillomar::pop
