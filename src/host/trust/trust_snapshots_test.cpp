#include "host/trust/trust_snapshots.h"

#include "host/trust/testing/account.h"

namespace quillomar::host {
namespace {

using testing::access_entry;
using testing::hex_text;
using testing::Json;
using testing::KeyHolder;

constexpr std::uint64_t kNow = 1'700'000'000'000;
const std::string kHost = "56475aa75463474c0285df5dbf2bcab7";

const KeyHolder kAccount{1};
const KeyHolder kAnn{10};
const KeyHolder kBen{11};

/// Returns both entries in ascending order of their digests.
Json in_digest_order(Json a, Json b) { return a.at("digest") < b.at("digest") ? Json{a, b} : Json{b, a}; }

/// Returns "refused" or the number of controllers.
std::string verdict(const Json& body, std::uint64_t now_ms = kNow, const KeyHolder& signer = kAccount) {
    const std::vector keys = {KeyHolder(2).key, kAccount.key};
    std::string envelope = testing::signed_snapshot(body, signer);
    SnapshotExpectation expected{keys, "10000001", now_ms};
    if (body.at("version") == 4) {
        auto snapshot = verify_trust_snapshot_v4(envelope, expected);
        return snapshot ? std::to_string(snapshot->controllers.size()) : std::string(snapshot.error());
    }
    auto verify = body.at("version") == 2 ? verify_trust_snapshot_v2 : verify_trust_snapshot_v3;
    auto snapshot = verify(envelope, expected);
    return snapshot ? std::to_string(snapshot->controllers.size()) : "refused";
}

Json version_2() {
    Json body = testing::snapshot_body(2, kNow);
    body["controller_pubkeys"] = {hex_text(kBen.canonical()), hex_text(kAnn.canonical())};
    return body;
}

Json version_3() {
    Json body = testing::snapshot_body(3, kNow);
    body["controllers"] = in_digest_order(access_entry(kAnn, {kHost}), access_entry(kBen));
    return body;
}

Json version_4() {
    Json body = testing::snapshot_body(4, kNow);
    body["governance_controllers"] = {access_entry(kAnn, {kHost})};
    body["device_grants"] = {access_entry(kBen, {}, "device_pubkey")};
    body["device_grants"][0]["not_after_ms"] = kNow + 1000;
    return body;
}

TEST(TrustSnapshots, MatchTheTestVectors) {
    int verified = 0;
    for (const Json& vector : testing::load_vectors("vectors/trust_snapshot.json")) {
        if (testing::subject_of(vector) != "verify_trust_snapshot_v4") continue;
        const Json& fields = vector.at("fields");
        std::vector<crypto::Ed25519PublicKey> keys;
        for (const Json& key : fields.at("keys")) keys.push_back(testing::hex_array<32>(key));
        const std::string account_id = fields.at("account_id");
        auto verify_at = [&](std::uint64_t now_ms) {
            return verify_trust_snapshot_v4(fields.at("envelope").dump(), {keys, account_id, now_ms});
        };
        EXPECT_EQ(verify_at(fields.at("now_ms")).error(), vector.at("error").get<std::string>());
        EXPECT_TRUE(verify_at(1'700'000'000'000));
        ++verified;
    }
    EXPECT_EQ(verified, 2);
}

TEST(TrustSnapshots, AreValidForOneAccountAndALimitedTime) {
    for (const Json& body : {version_2(), version_3(), version_4()}) {
        SCOPED_TRACE(body.at("version").dump());
        bool version_4 = body.at("version") == 4;
        auto refusal = [&](const std::string& text) { return version_4 ? text : "refused"; };
        EXPECT_EQ(verdict(body), "2");
        EXPECT_EQ(verdict(body, kNow - 60'000), "2");
        EXPECT_EQ(verdict(body, kNow - 60'001), refusal("snapshot is issued more than 60s in the future"));
        EXPECT_EQ(verdict(body, kNow + 59'999), version_4 ? "1" : "2")
            << "a grant expires before its snapshot";
        EXPECT_EQ(verdict(body, kNow + 60'000), refusal("snapshot has expired"));
        EXPECT_EQ(verdict(body, kNow, KeyHolder(3)),
                  refusal("signature verifies against none of the configured snapshot pubkeys "
                          "(QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX)"));
        Json foreign = body;
        foreign["account_id"] = "10000002";
        EXPECT_NE(verdict(foreign), "2");
        foreign = body;
        foreign.erase("epoch");
        EXPECT_EQ(verdict(foreign), refusal("canonical body fails the v4 structural validator"));
    }
}

TEST(TrustSnapshots, InvalidEntryDeniesOnlyThatController) {
    const Json good2 = version_2();
    const Json good3 = version_3();
    const auto all_hosts = good3.at("controllers").at(0).at("acl_all_hosts").get<bool>() ? "0" : "1";
    const std::string everywhere = std::string("/controllers/") + all_hosts;
    const std::string somewhere = std::string("/controllers/") + (*all_hosts == '0' ? "1" : "0");
    struct Change {
        const Json& document;
        std::string field;
        Json value;
        const char* verdict;
    };
    for (const Change& change : std::vector<Change>{
             {good2, "/controller_pubkeys/0", "not bytes", "1"},
             {good2, "/controller_pubkeys/0", "hex:00", "1"},
             {good2, "/controller_pubkeys", Json::array(), "0"},
             {good2, "/unknown", 1, "2"},
             {good3, everywhere + "/allowed_host_ids", Json{kHost}, "1"},
             {good3, somewhere + "/allowed_host_ids", Json::array(), "1"},
             {good3, somewhere + "/allowed_host_ids", {kHost, kHost}, "1"},
             {good3, somewhere + "/allowed_host_ids", {"56475AA75463474C0285DF5DBF2BCAB7"}, "1"},
             {good3, somewhere + "/pubkey", hex_text(KeyHolder(12).canonical()), "1"},
             {good3, "/controllers/0/digest", "hex:00", "1"},
             {good3, "/controllers/0", 1, "1"},
             {good3, "/controllers/1", good3.at("controllers").at(0), "refused"},
             {good3, "/controllers", Json::array(), "refused"},
             {good3, "/unknown", 1, "refused"},
         }) {
        Json document = change.document;
        document[Json::json_pointer(change.field)] = change.value;
        EXPECT_EQ(verdict(document), change.verdict) << change.field << " " << change.value;
    }
}

TEST(TrustSnapshots, RestrictControllersToTheirHosts) {
    const std::vector keys = {kAccount.key};
    auto snapshot =
        verify_trust_snapshot_v4(testing::signed_snapshot(version_4(), kAccount), {keys, "10000001", kNow});
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->epoch, 5U);
    EXPECT_EQ(snapshot->controllers.at(0).key, kAnn.key);
    EXPECT_TRUE(snapshot->controllers.at(0).may_control(kHost));
    EXPECT_FALSE(snapshot->controllers.at(0).may_control("00000000000000000000000000000000"));
    EXPECT_TRUE(snapshot->controllers.at(1).may_control("00000000000000000000000000000000"));
}

TEST(TrustSnapshots, Version1TextWithoutKeysMatchesTheVector) {
    int seen = 0;
    for (const Json& vector : testing::load_vectors("vectors/trust_snapshot.json")) {
        if (testing::subject_of(vector) != "TrustedControllerSnapshot text") continue;
        Json fields = vector.at("fields");
        fields["signature"] = "";
        const auto snapshot = base::read_json<TrustedControllerSnapshot>(fields.dump()).value();
        EXPECT_EQ(base::to_hex(bytes_of(signed_text(snapshot))), vector.at("bytes").get<std::string>());
        ++seen;
    }
    EXPECT_EQ(seen, 1);
}

TEST(TrustSnapshots, Version1SignatureCoversInvalidKeys) {
    const std::vector keys = {kAccount.key};
    TrustedControllerSnapshot snapshot{
        "ann@example.org", {kAnn.hex(), "damaged", kBen.hex()}, kNow, kNow + 1, ""};
    std::string text = "ZQ-trusted-controllers-v1\nann@example.org\n1700000000000\n1700000000001\n" +
                       kAnn.hex() + "\ndamaged\n" + kBen.hex();
    snapshot.signature = base::to_base64(kAccount.sign(bytes_of(text)));
    auto verify = [&](std::uint64_t now_ms, const char* account_id = "ann@example.org") {
        return verify_trusted_controllers_v1(snapshot, keys, account_id, now_ms).value();
    };
    EXPECT_EQ(verify(kNow), (std::vector{kAnn.key, kBen.key}));
    EXPECT_TRUE(verify(kNow + 1).empty());
    EXPECT_TRUE(verify(kNow, "ben@example.org").empty());
    snapshot.controller_pubkeys.pop_back();
    EXPECT_TRUE(verify(kNow).empty());
    snapshot.signature = "?";
    EXPECT_TRUE(verify_trusted_controllers_v1(snapshot, keys, "ann@example.org", kNow)
                    .error()
                    .starts_with("trusted snapshot signature base64: "));
}

}  // namespace
}  // namespace quillomar::host
