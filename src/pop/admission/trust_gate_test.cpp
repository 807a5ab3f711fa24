/*
 * Runs the trust gate on documents and a status that agree, then changes one detail at a time and
 * compares the printed verdict. Presented keeps the documents as JSON and signs them anew on each
 * check, so a change reaches the gate with a matching signature and fails for its own reason. Time
 * is a fixed number passed to the gate, which lets the tests hit limits to the millisecond.
 */
#include "pop/admission/trust_gate.h"

#include <fmt/format.h>

#include "pop/admission/testing/admission_material.h"

namespace quillomar::pop {
namespace {

using testing::Json;
using testing::KeyHolder;

constexpr std::uint64_t kNow = 1'700'000'000'000;

/// A host with its documents. Valid until a test changes them.
struct Presented {
    Presented() {
        // The status takes its scope from the document, without the first four characters, because
        // the gate expects bare hex digits there.
        const std::string scope = material.snapshot.at("canonical_scope_bytes");
        status = {"10000001",
                  {scope.substr(4)},
                  {"ak-1", base::to_hex(crypto::default_suite().transcript_hash(account.canonical()))},
                  5,
                  {5}};
    }
    std::expected<AdmittedSnapshot, TrustGateError> check(std::uint64_t now_ms = kNow) const {
        return check_registration_v4(material.signed_by(signer), crypto::derive_device_id_hex(host.key),
                                     host.key, status, now_ms);
    }
    std::string verdict(std::uint64_t now_ms = kNow) const {
        const auto admitted = check(now_ms);
        return admitted ? "admitted" : base::debug(admitted.error());
    }

    const KeyHolder account{1}, host{2}, controller{3}, device{4};
    // Separate from account, so a test can sign with another key while the status still names the
    // account's key.
    KeyHolder signer = account;
    // Must follow host and controller, whose keys it reads when it is built.
    testing::AccountMaterial material{host.key, controller, kNow};
    RawTrustStatus status;
};

TEST(TrustGate, AdmitsControllersTheAccountCurrentlyTrusts) {
    Presented shown;
    const std::string id = crypto::derive_device_id_hex(shown.host.key);
    Json grant = testing::access_entry(shown.device, {id}, "device_pubkey");
    grant["not_after_ms"] = kNow + 10;
    shown.material.snapshot["device_grants"] = Json::array({grant});
    const auto admitted = shown.check();
    ASSERT_TRUE(admitted);
    EXPECT_EQ(admitted->account_id, "10000001");
    EXPECT_EQ(admitted->expires_at_ms, kNow + 60'000);
    // Repeats the whole check at the given time, so grants that have expired by then are already
    // missing from the result.
    const auto reach = [&](const KeyHolder& who, std::string_view host, std::uint64_t now_ms = kNow) {
        return authorize_controller(*shown.check(now_ms), who.key, host, now_ms);
    };
    EXPECT_EQ(reach(shown.controller, "another host"), "");
    EXPECT_EQ(reach(shown.device, id), "");
    EXPECT_EQ(reach(shown.device, "another host"), "device_host_not_in_acl");
    // The grant ended at kNow + 10 and was dropped, so the device is unknown here. That's why the
    // reason differs from the one for a wrong host.
    EXPECT_EQ(reach(shown.device, id, kNow + 11), "controller_not_authorized");
}

TEST(TrustGate, ReportsWhatIsWrongWithTheSnapshotOrStatus) {
    using Change = std::function<void(Presented&)>;
    struct Case {
        const char* verdict;
        Change change;
        std::uint64_t now_ms = kNow;
    };
    // The snapshot expires at kNow + 60'000, which is still admitted; one millisecond later it
    // isn't. "abc" has an odd number of digits and can't be decoded, while "ab" decodes but is
    // another scope. In the last case key 9 signs correctly, yet its hash isn't that of the active
    // key.
    for (const Case& c : std::vector<Case>{
             {"admitted", [](auto&) {}, kNow + 60'000},
             {"Snapshot(Expired)", [](auto&) {}, kNow + 60'001},
             {"MalformedScope", [](auto& t) { t.status.scope.canonical_scope_bytes = "abc"; }},
             {"Snapshot(SchemaRejected)", [](auto& t) { t.material.snapshot["more"] = 1; }},
             {"Snapshot(AccountMismatch)", [](auto& t) { t.status.account_id = "10000002"; }},
             {"Snapshot(ScopeMismatch)", [](auto& t) { t.status.scope.canonical_scope_bytes = "ab"; }},
             {"Snapshot(StaleSnapshot)", [](auto& t) { t.status.controller_state_epoch = 6; }},
             {"Snapshot(StaleSnapshot)", [](auto& t) { t.status.min_floors.snapshot_epoch = 6; }},
             {"Currency(KeyIdMismatch)", [](auto& t) { t.status.active_account_key.key_id = "ak-2"; }},
             {"Currency(MalformedActiveKeyDigest)",
              [](auto& t) { t.status.active_account_key.pubkey_digest = "x"; }},
             {"Currency(StaleOrForeignSigner)",
              [](auto& t) { t.status.active_account_key.pubkey_digest = "ab"; }},
             {"Currency(StaleOrForeignSigner)", [](auto& t) { t.signer = KeyHolder(9); }},
         }) {
        Presented changed;
        c.change(changed);
        EXPECT_EQ(changed.verdict(c.now_ms), c.verdict);
    }
    const Presented shown;
    // Presented would sign again, so the signature is damaged in a finished copy. The empty host
    // id doesn't matter, because the snapshot is refused before the binding is read.
    protocol::AdmissionMaterial forged = shown.material.signed_by(shown.account);
    forged.snapshot_signature[0] ^= 1;
    const auto refused = check_registration_v4(forged, "", shown.host.key, shown.status, kNow);
    EXPECT_EQ(base::debug(refused.error()), "Snapshot(BadSignature)");
}

TEST(TrustGate, BindingIsForThisHostAndUpToTenMinutes) {
    struct Case {
        Json changes;
        const char* reason;
    };
    // Issued 600'000 ms ago, a binding has just reached the age limit. The last case is only 1 ms
    // old but ends exactly at kNow, so its own end makes it expire.
    for (const Case& c : std::vector<Case>{
             {{{"version", 2}}, "deny_binding_malformed"},
             {{{"account_id", "10000002"}}, "deny_binding_account_mismatch"},
             {{{"account_key_id", "ak-2"}}, "deny_binding_account_key_mismatch"},
             {{{"host_id", crypto::derive_device_id_hex(KeyHolder(4).key)}}, "deny_binding_host_mismatch"},
             {{{"host_pubkey_sha256", "hex:" + std::string(64, '0')}}, "deny_binding_host_pubkey_mismatch"},
             {{{"not_before_ms", kNow + 1}}, "deny_binding_not_yet_valid"},
             {{{"issued_at_ms", kNow + 1}}, "deny_binding_future_issued"},
             {{{"issued_at_ms", kNow - 600'000}}, "deny_binding_expired"},
             {{{"issued_at_ms", kNow - 1}, {"not_before_ms", kNow - 1}, {"not_after_ms", kNow}},
              "deny_binding_expired"},
         }) {
        Presented changed;
        // Merges the changes into the binding, so the fields that a case doesn't name stay valid.
        changed.material.binding.update(c.changes);
        EXPECT_EQ(changed.verdict(),
                  fmt::format("Binding(HostBindingDeny {{ reason_code: \"{}\" }})", c.reason));
    }
    Presented old;
    // One millisecond below the age limit, the counterpart to the expired case above.
    old.material.binding["issued_at_ms"] = kNow - 599'999;
    EXPECT_EQ(old.verdict(), "admitted");
}

}  // namespace
}  // namespace quillomar::pop
