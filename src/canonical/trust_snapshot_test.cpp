/*
 * Runs the snapshot code against stored vectors and against changed copies of them. The helpers
 * turn the JSON of a vector into the arguments of the verifier, and results are compared as text,
 * with "Ok" for success. One test goes through all vectors, while the others start from a named
 * valid one and change it, so that an expected error can be traced to a known change.
 */
#include "canonical/trust_snapshot.h"

#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/schema.h"
#include "canonical/signed_message.h"
#include "canonical/testing/documents.h"
#include "canonical/trust_snapshot_v4.h"

namespace quillomar::canonical {
namespace {

using testing::hex_array;
using testing::hex_bytes;
using testing::Json;

/// The arguments of verify_trust_snapshot().
struct Presented {
    TrustSnapshotBody snapshot;
    std::vector<crypto::CanonicalPublicKey> trusted_keys;
    LocalTrustLatch latch;
    std::uint64_t now_ms = 0;

    std::string verdict() const {
        // The snapshot, keys, latch and time are all members, so a test can copy a valid case and
        // alter one of them before asking again.
        auto verified = verify_trust_snapshot(snapshot, trusted_keys, latch, now_ms);
        return verified ? "Ok" : base::debug(verified.error());
    }
};

std::vector<crypto::CanonicalPublicKey> keys_of(const Json& list) {
    std::vector<crypto::CanonicalPublicKey> keys;
    // A key of another length is reported by hex_array as a test failure and then cut or filled up
    // with zeros.
    for (const Json& key : list) keys.push_back(hex_array<60>(key));
    return keys;
}

// Fills only the fields that the signature covers. The signature and the signing key are added by
// presented(), so the result is already enough for canonical_bytes().
TrustSnapshotBody snapshot_of(const Json& fields) {
    TrustSnapshotBody snapshot;
    snapshot.epoch = fields.at("epoch");
    snapshot.version = fields.at("version");
    snapshot.account_id = fields.at("account_id");
    snapshot.acl_version = fields.at("acl_version");
    snapshot.issued_at_ms = fields.at("issued_at_ms").get<std::uint64_t>();
    snapshot.expires_at_ms = fields.at("expires_at_ms").get<std::uint64_t>();
    snapshot.account_key_id = fields.at("account_key_id");
    snapshot.controller_keys = keys_of(fields.at("controller_pubkeys"));
    return snapshot;
}

Presented presented(const Json& fields) {
    Presented result;
    result.snapshot = snapshot_of(fields.at("snapshot"));
    result.snapshot.signature = hex_array<64>(fields.at("signature"));
    result.snapshot.signing_key = hex_array<60>(fields.at("signing_key"));
    result.trusted_keys = keys_of(fields.at("trusted_keys"));
    result.latch.account_id = fields.at("latch").at("account_id");
    // The other counters of the latch stay 0, so snapshot_epoch alone sets the lowest epoch that
    // the verifier accepts.
    result.latch.snapshot_epoch = fields.at("latch").at("snapshot_epoch");
    result.now_ms = fields.at("now_ms");
    return result;
}

Json vector_named(const std::string& name) {
    for (const Json& vector : testing::load_vectors("vectors/trust_snapshot.json")) {
        // Returns a copy, because the loaded list is gone once the function returns.
        if (vector.at("name") == name) return vector;
    }
    // The test is marked as failed here, and the null value returned below makes the caller's at()
    // throw instead of letting it go on with an empty document.
    ADD_FAILURE() << name;
    return {};
}

TEST(TrustSnapshot, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/trust_snapshot.json")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        std::string subject = testing::subject_of(vector);
        // A vector without an "error" entry is expected to succeed.
        std::string expected = vector.value("error", "Ok");
        if (subject == "verify_trust_snapshot") {
            EXPECT_EQ(presented(vector.at("fields")).verdict(), expected);
        } else if (subject == "Ed25519Signature") {
            const Json& fields = vector.at("fields");
            crypto::Secret32 seed(hex_array<32>(fields.at("seed")));
            Bytes message =
                signed_message(fields.at("domain").get<std::string>(), hex_bytes(fields.at("body")));
            // Ed25519 signatures are deterministic, so the same seed and message must give exactly
            // the stored bytes.
            EXPECT_EQ(base::to_hex(crypto::default_suite().ed25519_sign(seed, message)),
                      vector.at("bytes").get<std::string>());
        } else if (subject.starts_with("ZQ-")) {
            Bytes bytes = testing::vector_bytes(vector.at("bytes"));
            // The bytes must decode in any case. An expected error can come only from the schema
            // rules.
            auto outcome = validate_phase0_body(subject, decode_canonical_limited(bytes).value());
            EXPECT_EQ(outcome ? "Ok" : base::debug(outcome.error()), expected);
            // Vectors without fields check only the verdict of the schema.
            if (!vector.contains("fields")) continue;
            // Encoding the fields must give back the same bytes. Version 2 has a second encoder in
            // canonical_bytes(), which builds the map from the struct, and the last check holds it
            // to the same result.
            EXPECT_EQ(encode_canonical(testing::document_of(vector.at("fields"))), bytes);
            if (subject != "ZQ-trust-snapshot-v2") continue;
            EXPECT_EQ(snapshot_of(vector.at("fields")).canonical_bytes(), bytes);
        } else {  // formats that only hosts read
            // An unknown subject fails here, so a new kind of vector can't go unnoticed.
            EXPECT_TRUE(subject == "verify_trust_snapshot_v4" || subject == "TrustedControllerSnapshot text");
        }
    }
}

// The defects are added from the last check to the first and stay in place. Each step thus leaves
// several errors at once, and the verdict must switch to the one that is checked earliest.
TEST(TrustSnapshot, ReportsTheFirstErrorInCheckingOrder) {
    const Presented good = [] {
        Presented it =
            presented(vector_named("verify_trust_snapshot: one millisecond after its expiry").at("fields"));
        // The vector is one millisecond late, so going back by one makes the time equal to the
        // expiry, which is still accepted.
        --it.now_ms;
        return it;
    }();
    EXPECT_EQ(good.verdict(), "Ok");

    Presented bad = good;
    // Dropping a controller changes the rebuilt document but not the signature.
    std::get<std::vector<crypto::CanonicalPublicKey>>(bad.snapshot.controller_keys).pop_back();
    EXPECT_EQ(bad.verdict(), "BadSignature");
    bad.snapshot.signing_key[0] ^= 1;
    // The damaged key must be trusted as well. Otherwise the verifier would stop at
    // UntrustedSigner and never try to extract the raw key.
    bad.trusted_keys.push_back(bad.snapshot.signing_key);
    EXPECT_EQ(bad.verdict(), "SchemaRejected");
    bad.trusted_keys.clear();
    EXPECT_EQ(bad.verdict(), "UntrustedSigner");
    // Raises the other epoch of the latch. The higher of the two counts, so the snapshot is now
    // one behind.
    bad.latch.controller_state_epoch = bad.snapshot.epoch + 1;
    EXPECT_EQ(bad.verdict(), "StaleSnapshot");
    bad.snapshot.issued_at_ms.reset();
    EXPECT_EQ(bad.verdict(), "MissingTimestamp");
    bad.latch.account_id = "someone else";
    EXPECT_EQ(bad.verdict(), "AccountMismatch");
    bad.snapshot.controller_keys = std::vector<crypto::Hash>(1);
    EXPECT_EQ(bad.verdict(), "DigestOnlyControllerKeys");
}

// Each case changes a single place in a valid document and names the error that the schema must
// report.
TEST(TrustSnapshot, AccessListsMustBeValidAndSorted) {
    const Json version2 = vector_named("ZQ-trust-snapshot-v2: keys in the order given").at("fields");
    const Json version3 = vector_named("ZQ-trust-snapshot-v3: one controller for one host").at("fields");
    const Json version4 = vector_named("ZQ-trust-snapshot-v4: a controller and a device grant").at("fields");
    const std::string host = "56475aa75463474c0285df5dbf2bcab7";
    struct Change {
        // A reference is enough, because the three documents outlive the loop. The change is
        // applied to a copy.
        const Json& document;
        const char* field;
        Json value;
        const char* verdict;
    };
    // Some cases depend on the order of checks. A lone uppercase host can't be out of order, so
    // only the check of its form can reject it. The key "hex:00" no longer matches its digest
    // either, but the key is checked first. An emptied host list contradicts the flag that says
    // not all hosts are allowed.
    for (const Change& change : std::vector<Change>{
             {version2, "/controller_pubkeys", Json::array(), "Ok"},
             {version2, "/controller_pubkeys/1", version2.at("controller_pubkeys").at(0),
              "SemanticDuplicate"},
             {version3, "/controllers/0/allowed_host_ids", Json::array(), "WrongType"},
             {version3, "/controllers/1/allowed_host_ids", Json::array({host}), "WrongType"},
             {version3, "/controllers/0/allowed_host_ids", Json::array({host, host}), "SemanticDuplicate"},
             {version3, "/controllers/0/allowed_host_ids", Json::array({"56475AA75463474C0285DF5DBF2BCAB7"}),
              "SemanticDuplicate"},
             {version3, "/controllers", Json::array(), "MissingRequiredField"},
             {version3, "/version", 4, "WrongType"},
             {version3, "/controllers/0/not_after_ms", 1, "UnknownField"},
             {version4, "/device_grants", Json::array(), "Ok"},
             {version4, "/device_grants/0/not_after_ms", "never", "WrongType"},
             {version4, "/quorum_threshold", 0, "WrongType"},
             {version4, "/governance_controllers/0/pubkey", "hex:00", "InvalidPubkeyEncoding"},
         }) {
        Json document = change.document;
        // The pointer creates a member that doesn't exist yet. This is how not_after_ms gets into
        // a version 3 entry, where it is unknown.
        document[Json::json_pointer(change.field)] = change.value;
        // The version is taken from the unchanged document. The case that sets it to 4 is
        // therefore still checked against the version 3 schema, whose range allows only 3.
        std::string schema = "ZQ-trust-snapshot-v" + change.document.at("version").dump();
        auto outcome = validate_phase0_body(schema, testing::document_of(document));
        EXPECT_EQ(outcome ? "Ok" : base::debug(outcome.error()), change.verdict)
            << change.field << change.value;
    }
}

TEST(TrustSnapshot, Version4ListsControllersAllowedPerHost) {
    const std::string host = "56475aa75463474c0285df5dbf2bcab7";
    Json fields = vector_named("ZQ-trust-snapshot-v4: a controller and a device grant").at("fields");
    // The flag and the list have to change together, or the schema would reject the document
    // before anything could be parsed.
    fields["governance_controllers"][0]["acl_all_hosts"] = false;
    fields["governance_controllers"][0]["allowed_host_ids"] = Json::array({host});

    auto snapshot = parse_trust_snapshot_v4(encode_canonical(testing::document_of(fields)).value()).value();
    EXPECT_EQ(snapshot.epoch, 300u);
    ASSERT_EQ(snapshot.governance_controllers.size(), 1u);
    EXPECT_EQ(base::to_hex(snapshot.governance_controllers[0].key).substr(0, 8), "03a107bf");
    EXPECT_TRUE(snapshot.governance_controllers[0].may_control(host));
    // This ID has the same length as the listed host, so it is refused only because it isn't in
    // the list.
    EXPECT_FALSE(snapshot.governance_controllers[0].may_control(std::string(32, '0')));
    ASSERT_EQ(snapshot.device_grants.size(), 1u);
    EXPECT_EQ(base::to_hex(snapshot.device_grants[0].controller.key).substr(0, 8), "d9807358");
    // The grant was left as it is in the vector, so the new restriction on the governing
    // controller must not affect it.
    EXPECT_TRUE(snapshot.device_grants[0].controller.may_control(host));
    EXPECT_EQ(snapshot.device_grants[0].not_after_ms, 1700000030000u);
}

}  // namespace
}  // namespace quillomar::canonical
