/*
 * Checks the verdict on enrolment bindings by signing a body that is valid by default and changing
 * one field or the clock at a time. The fixture signs each variant with the account's key, so a
 * refusal comes from the check under test and not from the signature. Other tests send a binding
 * through the stored file or a service reply and verify it afterwards. Environment and files come
 * from `state`, which the tests modify to provoke failures.
 */
#include "host/trust/enrollment.h"

#include "host/trust/testing/account.h"

namespace quillomar::host {
namespace {

using testing::Json;
using testing::KeyHolder;

constexpr std::uint64_t kNow = 1'700'000'000'000;
constexpr std::uint64_t kHour = 3'600'000;

class Enrollment : public ::testing::Test {
 protected:
    // Changes are merged before encoding and signing, so altered fields still carry a valid
    // signature. A test of a bad signature must alter the result instead.
    SignedBinding signed_binding(const Json& changes = Json::object()) const {
        Json body = testing::binding_body(host.host_id, host.public_key, kNow);
        body.update(changes);
        Bytes bytes = canonical::encode_canonical(testing::document_of(body)).value();
        return {bytes, account.sign(canonical::signed_message("ZQ-host-enrollment-binding-v1", bytes))};
    }
    std::string verdict(const Json& changes, std::uint64_t now_ms = kNow) const {
        return text(verify_enrollment_binding(signed_binding(changes), expected(now_ms)));
    }
    // The result refers to the fixture's `keys` and `host`, which live as long as the test.
    BindingExpectation expected(std::uint64_t now_ms = kNow) const {
        return {keys, "10000001", host, now_ms};
    }
    static std::string text(const EnrollmentStatus& status) {
        return status ? "verified" : std::string(status.error());
    }

    const KeyHolder account{1};
    // The signing key is second, so a lookup that tried only the first key would fail these tests.
    const std::vector<crypto::Ed25519PublicKey> keys = {KeyHolder(2).key, account.key};
    const LoadedHostIdentity host{"56475aa75463474c0285df5dbf2bcab7", KeyHolder(3).key};
    testing::HostState state;
};

// Each row expects one code. The pairs of rows that differ by 1 ms fix which side of a limit is
// still valid.
TEST_F(Enrollment, IsValidForThisHostAndUpToOneDay) {
    struct Case {
        Json changes;
        std::uint64_t now_ms;
        const char* verdict;
    };
    // One day is 86,400,000 ms: the binding is valid 1 ms before that and expired exactly then. A
    // `not_after_ms` of `kNow + 5` shows that an earlier end in the body takes precedence. In the
    // other direction, a clock 300,000 ms behind the issue time passes and 300,001 ms doesn't.
    for (const Case& c : std::vector<Case>{
             {Json::object(), kNow, "verified"},
             {Json::object(), kNow + 24 * kHour - 1, "verified"},
             {Json::object(), kNow + 24 * kHour, "enrollment_binding_expired"},
             {{{"not_after_ms", kNow + 5}}, kNow + 5, "enrollment_binding_expired"},
             {Json::object(), kNow - 300'000, "verified"},
             {Json::object(), kNow - 300'001, "enrollment_binding_future_issued"},
             {{{"not_before_ms", kNow + 1}}, kNow, "enrollment_binding_not_yet_valid"},
             {{{"account_id", "10000002"}}, kNow, "enrollment_binding_account_mismatch"},
             {{{"host_id", "00000000000000000000000000000000"}}, kNow, "enrollment_binding_host_mismatch"},
             {{{"host_pubkey_sha256", "hex:" + std::string(64, '0')}},
              kNow,
              "enrollment_binding_host_key_mismatch"},
             {{{"host_key_generation", "one"}}, kNow, "enrollment_binding_malformed"},
         }) {
        EXPECT_EQ(verdict(c.changes, c.now_ms), c.verdict) << c.changes;
    }
    EXPECT_EQ(verify_enrollment_binding(signed_binding(), expected())->verifying_key, account.key);

    SignedBinding altered = signed_binding();
    // Flipping one bit leaves the length intact, so only the signature check can refuse this
    // binding.
    altered.signature[0] ^= 1;
    EXPECT_EQ(text(verify_enrollment_binding(altered, expected())), "enrollment_binding_bad_signature");
    // The signature is still wrong here, which shows that the missing keys are reported first.
    EXPECT_EQ(text(verify_enrollment_binding(altered, {{}, "10000001", host, kNow})),
              "enrollment_binding_no_account_anchor");
}

TEST_F(Enrollment, StoredBindingIsVerifiedAtEachUse) {
    const char* file = "host_enrollment_binding_v1";
    EXPECT_EQ(text(load_enrollment_binding(expected())), "enrollment_binding_missing");
    ASSERT_TRUE(store_enrollment_binding(signed_binding(), kNow + 1));
    // `kNow + 1` differs from the issue time, so this fails if the two times are mixed up.
    EXPECT_EQ(load_enrollment_binding(expected())->fetched_at_ms, kNow + 1);
    // The file is unchanged since the last successful load; only the time passed in differs.
    EXPECT_EQ(text(load_enrollment_binding(expected(kNow + 24 * kHour))), "enrollment_binding_expired");

    Json stored = Json::parse(state.read(file));
    // Only the case of the first two letters changes, because the schema must match exactly.
    stored["schema"] = "zq-host-enrollment-binding-v1-file";
    state.write(file, stored.dump());
    EXPECT_EQ(text(load_enrollment_binding(expected())), "enrollment_binding_malformed");
    remove_enrollment_binding();
    EXPECT_EQ(text(load_enrollment_binding(expected())), "enrollment_binding_missing");
}

TEST_F(Enrollment, OnlyObserveModeAdmitsWithoutIt) {
    // Three characters can't be a key, which needs 64, so the status stops at the first step,
    // before it looks for an identity or a file.
    state.environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", "abc");
    EXPECT_EQ(enrollment_refusal(), "account_anchor_unreadable");
    // Surrounding spaces and case don't matter, but the whole word must match, as "observed" shows
    // below.
    state.environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", " OBSERVE ");
    EXPECT_EQ(enrollment_refusal(), std::nullopt);
    state.environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observed");
    EXPECT_EQ(enrollment_refusal(), "account_anchor_unreadable");
}

// A parsed reply must still verify, which shows that the base64 steps keep body and signature byte
// for byte.
TEST_F(Enrollment, ParsesTheServicesReply) {
    SignedBinding binding = signed_binding();
    HostBindingFetchResponse reply{base::to_base64(binding.body), base::to_base64(binding.signature), "ak-1"};
    auto parsed = parse_host_binding_response(200, base::write_json(reply)).value();
    EXPECT_EQ(text(verify_enrollment_binding(parsed, expected())), "verified");

    auto error = [](std::uint16_t status, const std::string& body) {
        return message(parse_host_binding_response(status, body).error());
    };
    EXPECT_EQ(error(404, R"({"error":"no_binding"})"), "HTTP 404 no_binding");
    // The body isn't JSON, so the message has the status alone.
    EXPECT_EQ(error(502, "<html>"), "HTTP 502");
    EXPECT_EQ(error(200, "{}"), "malformed response: binding response is not the expected JSON");
    // This is valid base64, but for 3 bytes instead of 64.
    reply.host_binding_signature = "AAAA";
    EXPECT_EQ(error(200, base::write_json(reply)),
              "malformed response: host_binding_signature is not 64 base64 bytes");
}

}  // namespace
}  // namespace quillomar::host
