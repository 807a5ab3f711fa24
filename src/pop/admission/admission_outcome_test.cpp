#include "pop/admission/admission_outcome.h"

#include "canonical/testing/account.h"

namespace quillomar::pop {
namespace {

using testing::Json;
using testing::KeyHolder;

constexpr std::uint64_t kNow = 1'700'000'000'000;

class AdmissionOutcomeTest : public ::testing::Test {
 protected:
    /// Returns the verdict on an outcome with these changes. A null value removes a field.
    std::string verdict(const Json& changes, const KeyHolder& signer = KeyHolder(2)) const {
        Json body = {{"schema", "ZQ-host-admission-outcome-v1"},
                     {"request_nonce", testing::hex_text(request_.request_nonce)},
                     {"verdict", "admitted"},
                     {"host_id", request_.host_id},
                     {"pop_region", request_.pop_region},
                     {"issued_at_ms", kNow},
                     {"expires_at_ms", kNow + 60'000},
                     {"more", "is ignored"}};
        body.merge_patch(changes);
        const testing::SignedDocument outcome("ZQ-host-admission-outcome-v1", body, signer);
        return verify_admission_outcome(outcome.body, outcome.signature, keys_, request_, kNow).reason;
    }

    const AdmissionOutcomeRequest request_{"host", "SG", {7}};
    const std::vector<crypto::Ed25519PublicKey> keys_ = {KeyHolder(1).key, KeyHolder(2).key};
};

TEST_F(AdmissionOutcomeTest, MustBeASignedReplyToThisRequest) {
    struct Case {
        Json changes;
        const char* reason;
    };
    for (const Case& c : std::vector<Case>{
             {Json::object(), "admitted"},
             {{{"verdict", "denied_definitive"}, {"reason_class", "revoked"}}, "denied:revoked"},
             {{{"verdict", "denied_definitive"}, {"reason_class", "disliked"}}, "unverified:malformed"},
             {{{"verdict", "denied_definitive"}}, "unverified:malformed"},
             {{{"reason_class", "revoked"}}, "unverified:malformed"},
             {{{"verdict", "perhaps"}}, "unverified:malformed"},
             {{{"schema", "ZQ-host-admission-outcome-v2"}}, "unverified:malformed"},
             {{{"expires_at_ms", std::uint64_t{1} << 63}}, "unverified:malformed"},
             {{{"request_nonce", "hex:" + std::string(64, '0')}}, "unverified:nonce"},
             {{{"host_id", "another"}}, "unverified:host"},
             {{{"pop_region", "HK"}}, "unverified:region"},
             {{{"expires_at_ms", kNow}}, "unverified:window_inverted"},
             {{{"expires_at_ms", kNow + 60'001}}, "unverified:window_too_long"},
             {{{"issued_at_ms", kNow + 5'000}}, "admitted"},
             {{{"issued_at_ms", kNow + 5'001}}, "unverified:not_yet_valid"},
             {{{"issued_at_ms", kNow - 10}, {"expires_at_ms", kNow}}, "unverified:stale"},
         }) {
        EXPECT_EQ(verdict(c.changes), c.reason) << c.changes;
    }
    EXPECT_EQ(verdict(Json::object(), KeyHolder(3)), "unverified:signature");
}

}  // namespace
}  // namespace quillomar::pop
