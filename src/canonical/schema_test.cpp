/*
 * Checks the schema rules against stored vectors and against small changes to valid documents.
 * Expected results are written as Ok or the name of an error, and verdict brings an outcome into
 * the same form. Documents run through validate_phase0_body, while scopes are bare byte strings
 * and go straight to validate_scope. The tests share constants but no changing state, so their
 * order doesn't matter.
 */
#include "canonical/schema.h"

#include "canonical/cbor_decoder.h"
#include "canonical/cbor_encoder.h"
#include "canonical/identifiers.h"
#include "canonical/testing/documents.h"

namespace quillomar::canonical {
namespace {

using testing::Json;

std::string verdict(const Outcome<ZqCborError>& outcome) {
    return outcome ? "Ok" : base::debug(outcome.error());
}

TEST(Schema, MatchesTheTestVectors) {
    for (const Json& vector : testing::load_vectors("vectors/signed_documents.json")) {
        SCOPED_TRACE(vector.at("name").get<std::string>());
        std::string subject = testing::subject_of(vector);
        std::string expected = vector.value("error", "Ok");
        Bytes bytes = testing::vector_bytes(vector.at("bytes"));
        // Scope vectors aren't encoded documents, so they must not reach the decoder below.
        if (subject == "Scope") {
            EXPECT_EQ(verdict(validate_scope(bytes)), expected);
            continue;
        }
        // value() throws if decoding fails, so vectors with an error must still decode; the
        // expected error comes from the schema check.
        EXPECT_EQ(verdict(validate_phase0_body(subject, decode_canonical_limited(bytes).value())), expected);
        // Works in the other direction: encoding the readable fields must give the vector's bytes
        // exactly.
        if (vector.contains("fields")) {
            EXPECT_EQ(encode_canonical(testing::document_of(vector.at("fields"))), bytes);
        }
    }
}

// The last 32 bytes are a 1 followed by zeros, the same as kIdentity in public_key.cpp. This
// passes the checks of the prefix and the reduced coordinate, but doubling the point leaves it
// unchanged, so it is found to have small order.
constexpr const char* kSmallOrderKey =
    "hex:5a512d7075626b65792d763100656432353531392d7261772d763100"
    "0100000000000000000000000000000000000000000000000000000000000000";
constexpr const char* kScope = "hex:5a512d73636f70652d763102000000083130303030303031";
// 64 hexadecimal digits make 32 bytes, the length that the digest rules demand. This digest sorts
// before kDigest2.
const std::string kDigest1 = "hex:" + std::string(64, '1');
const std::string kDigest2 = "hex:" + std::string(64, '2');

struct Change {
    const char* schema;
    Json patch;  ///< merged into the valid document; null removes a field
    const char* verdict;
};

// Applies each patch to the schema's valid document and expects one verdict. Validation stops at
// the first error, so a single change shows which error it causes. The cases with an empty patch
// confirm that the unchanged document passes; without them, an error might not be due to the
// patch.
TEST(Schema, ReportsWhatIsWrongWithADocument) {
    constexpr auto kEnrollment = "ZQ-host-enrollment-v1";
    constexpr auto kDecision = "ZQ-signed-decision-object-v1";
    constexpr auto kHighWater = "ZQ-decision-highwater-v1";
    constexpr auto kFreshness = "ZQ-online-freshness-v2";
    constexpr auto kRevocations = "ZQ-trust-revocation-list-v1";
    constexpr auto kTransition = "ZQ-transition-bundle-v1";
    constexpr auto kChange = "ZQ-controller-change-auth-v1";
    constexpr auto kRecovery = "ZQ-bootstrap-owner-recovery-auth-v1";
    constexpr auto kGenesis = "ZQ-genesis-controller-authorization-v1";
    constexpr auto kCertificate = "ZQ-account-cert-v1";
    constexpr auto kBreakGlass = "ZQ-root-bootstrap-tofu-breakglass-v1";
    // An empty document is Ok under this name, so no keys are required and these cases show the
    // common checks alone.
    constexpr auto kUnknown = "ZQ-trust-snapshot-v5";
    // The greatest 64-bit number. Adding 1 wraps to 0, so a rule that compared the new counter
    // with the previous one plus 1 would accept the step from kMax to 0.
    constexpr std::uint64_t kMax = ~std::uint64_t{0};

    const Json valid_documents = testing::load_vectors("valid_documents.json");
    // Values that start with hex: stand for byte strings, so acl_scope, which must be text, is
    // refused with hex:00. The account id of 16385 characters is one longer than allowed. kDigest2
    // before kDigest1 is no repetition but the wrong order, which gives SemanticDuplicate too.
    for (const Change& change : std::vector<Change>{
             {kUnknown, Json::object(), "Ok"},
             {kUnknown, {{"issued_at_ms", "soon"}}, "WrongType"},
             {kUnknown, {{"account_id", "a:b"}}, "InvalidIdentifierBytes"},
             {kUnknown, {{"account_id", std::string(16385, 'a')}}, "InvalidIdentifierBytes"},
             {kUnknown, {{"acl_scope", "hex:00"}}, "WrongType"},
             {kUnknown, {{"crl_scope", "text"}}, "WrongType"},
             {kUnknown, {{"crl_scope", kScope}, {"decision_scope", "hex:00"}}, "Ok"},
             {kUnknown, {{"floors_by_account_id", Json::array()}}, "Ok"},
             {kUnknown, {{"pubkey", kSmallOrderKey}}, "SmallOrderEd25519Point"},

             {kEnrollment, Json::object(), "Ok"},
             {kEnrollment, {{"operation_kind", "enrolment"}}, "WrongType"},
             {kEnrollment, {{"host_id", ""}}, "WrongType"},
             {kEnrollment, {{"not_before_ms", 6}}, "WrongType"},
             {kEnrollment, {{"enrollment_seq", "1"}}, "WrongType"},

             {kDecision, Json::object(), "Ok"},
             {kDecision,
              {{"previous_freshness_crl_seq", kMax}, {"new_freshness_crl_seq", 0}},
              "StaleDecisionCounter"},
             {kDecision, {{"new_freshness_crl_seq", "8"}}, "MissingRequiredField"},
             {kDecision, {{"online_scoped_add", true}}, "Ok"},
             {kDecision, {{"online_scoped_add", true}, {"online_scoped_remove", false}}, "UnknownField"},
             {kDecision, {{"new_acl_host_ids_hash", "hex:00"}}, "WrongType"},
             {kDecision, {{"target_controller_pubkey", kSmallOrderKey}}, "SmallOrderEd25519Point"},

             {kHighWater, Json::object(), "Ok"},
             {kHighWater, {{"current_max_decision_seq", 0}}, "HighWaterRollback"},
             {kHighWater, {{"revoke_list_generation", 2}}, "RevokeFloorUnavailable"},

             {kFreshness, Json::object(), "Ok"},
             {kFreshness, {{"bound_artifact_canonical_hash", kDigest1}}, "ArtifactHashInjection"},
             {kFreshness, {{"operation_kind", "controller_change"}}, "MissingRequiredField"},
             {kFreshness,
              {{"operation_kind", "host_enrollment"}, {"host_id", "h"}, {"host_key_generation", 1}},
              "Ok"},
             {kFreshness, {{"operation_kind", "other"}}, "UnknownField"},
             {kFreshness, {{"host_id", "h"}}, "UnknownField"},

             {kRevocations, Json::object(), "Ok"},
             {kRevocations, {{"segment_count", 257}}, "InvalidSegmentShape"},
             {kRevocations, {{"segment_count", "1"}}, "MissingRequiredField"},
             {kRevocations,
              {{"revoked_account_keys", {{{"account_key_id", "k"}}, {{"account_key_id", "k"}}}}},
              "SemanticDuplicate"},
             {kRevocations, {{"revoked_host_keys", {{{"host_pubkey_digest", "text"}}}}}, "WrongType"},

             {kTransition, Json::object(), "Ok"},
             {kTransition, {{"previous_transition_generation", 2}}, "RootTransitionRollback"},
             {kTransition,
              {{"positive_additions", {{{"pubkey", kSmallOrderKey}}}}},
              "SmallOrderEd25519Point"},
             {"ZQ-root-transition-v1", Json::object(), "Ok"},
             {"ZQ-root-transition-v1", {{"root_transition_generation", 0}}, "RootTransitionRollback"},

             {kChange, Json::object(), "Ok"},
             {kChange, {{"min_controller_state_epoch", 6}}, "RootTransitionRollback"},
             {kChange, {{"operation_kind", "genesis_controller_authorization"}}, "UnknownField"},
             {kChange, {{"bound_artifact_canonical_hash", "hex:00"}}, "WrongType"},
             {kChange, {{"not_before_ms", 6}}, "RootTransitionRollback"},

             {kRecovery, Json::object(), "Ok"},
             {kRecovery, {{"authorization_kind", "friends"}}, "UnknownField"},
             {kRecovery, {{"controller_quorum_threshold", 3}}, "RootTransitionRollback"},
             {kRecovery, {{"recovery_quorum_threshold", 0}}, "RootTransitionRollback"},
             {kRecovery, {{"controller_pubkey_digests", {kDigest2, kDigest1}}}, "SemanticDuplicate"},
             {kRecovery, {{"controller_pubkey_digests", Json::array()}}, "MissingRequiredField"},
             {kRecovery, {{"min_snapshot_epoch", 6}}, "RootTransitionRollback"},

             {kGenesis, Json::object(), "Ok"},
             {kGenesis, {{"min_controller_state_epoch", 2}}, "RootTransitionRollback"},
             {kGenesis, {{"genesis_controller_state_epoch", 2}}, "RootTransitionRollback"},

             {kCertificate, Json::object(), "Ok"},
             {kCertificate, {{"root_pubkey_digest", nullptr}}, "MissingRequiredField"},
             {kCertificate, {{"owner_pubkey", "hex:00"}}, "InvalidPubkeyEncoding"},
             {kBreakGlass, Json::object(), "Ok"},
             {kBreakGlass, {{"reason", "r"}}, "UnknownField"},
         }) {
        // This is a fresh copy, so patches don't add up over the cases. A schema without a stored
        // document starts from an empty one.
        Json document = valid_documents.value(change.schema, Json::object());
        // A merge patch replaces arrays as a whole, so a case must list all the items it needs.
        document.merge_patch(change.patch);
        // The patch is cut to 200 characters in the message because one of them holds a string of
        // more than 16000.
        EXPECT_EQ(verdict(validate_phase0_body(change.schema, testing::document_of(document))),
                  change.verdict)
            << change.schema << " with " << change.patch.dump().substr(0, 200);
    }
}

// The key in the second case is a byte string, which is refused even though its byte is a letter.
// The schema's name doesn't matter, because as_map_entries fails before the schema is looked up.
TEST(Schema, DocumentMustBeAMapWithTextKeys) {
    EXPECT_EQ(verdict(validate_phase0_body("any", ZqCborValue::Array{})), "WrongType");
    EXPECT_EQ(verdict(validate_phase0_body("any", ZqCborValue::Map{{Bytes{'a'}, 1u}})), "NonTextSchemaKey");
}

TEST(Scope, RejectsMalformedEncodings) {
    // The hexadecimal form of the 11 bytes in kScopePrefix, so each case gives only the tag and
    // what follows.
    const std::string prefix = "5a512d73636f70652d7631";
    struct Case {
        const char* rest;
        const char* verdict;
    };
    // In the first case, 01 is the tag, 0001 61 the namespace a and 0001 62 the identifier b. With
    // the prefix, 0200000001 has 16 bytes and passes the length check, but it announces a byte
    // that isn't there. In 0100000001620000 the leftover bytes are noticed before the empty
    // namespace, so the error is InvalidScope and not InvalidIdentifierBytes.
    for (const Case& c : std::initializer_list<Case>{
             {"01000161000162", "Ok"},
             {"02000000016200", "InvalidScope"},
             {"0200000001", "InvalidScope"},
             {"02000161000162", "InvalidScope"},
             {"0100000001620000", "InvalidScope"},
             {"01000000016200", "InvalidScope"},
             {"010001610000", "InvalidIdentifierBytes"},
             {"010001ff000162", "InvalidUtf8"},
             {"0100013a000162", "InvalidIdentifierBytes"},
         }) {
        EXPECT_EQ(verdict(validate_scope(*base::from_hex(prefix + c.rest))), c.verdict) << c.rest;
    }
}

}  // namespace
}  // namespace quillomar::canonical
