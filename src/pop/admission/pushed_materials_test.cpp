/*
 * Sends pushes to a PushedMaterials object and checks the relay's answer, then looks the documents
 * up as a registration would. Each Push starts out acceptable; a test changes single fields, and
 * send_to signs the header only when it sends. Answers come back as one string, either the cache
 * summary or the error text.
 */
#include "pop/admission/pushed_materials.h"

#include <gmock/gmock.h>

#include "pop/admission/testing/admission_material.h"

namespace quillomar::pop {
namespace {

using ::testing::HasSubstr;
using testing::KeyHolder;
using ::testing::StartsWith;

/// A push of this host. Valid until a test changes it.
struct Push {
    explicit Push(std::uint64_t lifetime_ms = 60'000) {
        content.snapshot["expires_at_ms"] = base::unix_time_ms() + lifetime_ms;
        material = content.signed_by(KeyHolder(1));
        header = {leg.host_id, leg.host_key,  base::unix_time_us(),
                  1,           leg.challenge, protocol::admission_material_record(material),
                  {}};
    }
    /// Returns the relay's answer to the push.
    std::string send_to(PushedMaterials& materials) {
        // Signs this late so that the signature covers whatever a test has changed in the header.
        // The push is then refused for that change and not for its signature.
        if (!forged) header.signature = host.sign(admission_material_push_preimage(header));
        // Passes a copy, so the same push can be sent again.
        const auto answer = materials.receive(leg, header, protocol::AdmissionMaterial(material), now);
        if (!answer) return answer.error();
        // An empty summary also counts as cached, which is what a repeated push returns.
        EXPECT_EQ(answer->cached, !answer->summary.starts_with("refused"));
        return answer->summary;
    }

    // Must stay above leg and content, because their initialisers read this key.
    const KeyHolder host{2};
    MaterialIntake::Leg leg{7, crypto::derive_device_id_hex(host.key), host.key, {3}};
    testing::AccountMaterial content{host.key, KeyHolder(3), base::unix_time_ms()};
    protocol::AdmissionMaterial material;
    protocol::AdmissionMaterialPush header;
    bool forged = false;
    // Stays the same for all calls, while the expiry and the header's timestamp follow the wall
    // clock.
    const Instant now = Instant() + 1h;
};

TEST(PushedMaterialsTest, PushedMaterialIsAvailableForRegistration) {
    PushedMaterials materials;
    Push push;
    const crypto::Hash digest = push.header.material_digest;
    EXPECT_FALSE(materials.use(push.host.key, digest, push.now));
    EXPECT_EQ(push.send_to(materials), "cached kind=Recovery digest=" + base::to_hex(digest));
    EXPECT_EQ(push.send_to(materials), "") << "an unchanged push isn't logged";
    ASSERT_TRUE(materials.use(push.host.key, digest, push.now));
    EXPECT_EQ(*materials.use(push.host.key, digest, push.now), push.material);
    // Two pushes came before, so the one after this loop is the seventh at the same moment, and it
    // is refused.
    for (int i = 0; i < 4; ++i) push.send_to(materials);
    EXPECT_THAT(push.send_to(materials), StartsWith("refused RateLimited kind=Refresh drained="));
}

TEST(PushedMaterialsTest, ForgedOrStrayPushesAreNotStored) {
    struct Case {
        std::function<void(Push&)> change;
        const char* answer;
    };
    for (const Case& c : std::vector<Case>{
             {[](Push& p) { p.leg.host_id = "another"; }, "push identity does not match the attach"},
             {[](Push& p) { p.leg.host_key = KeyHolder(9).key; }, "push key does not match the key"},
             {[](Push& p) { p.leg.challenge = {9}; }, "push is not bound to this connection's challenge"},
             {[](Push& p) { p.header.timestamp_us -= 301'000'000; }, "outside the acceptance window"},
             {[](Push& p) { p.header.timestamp_us += 301'000'000; }, "outside the acceptance window"},
             {[](Push& p) { p.forged = true; }, "push signature does not verify"},
             {[](Push& p) { p.material.host_binding.push_back(0); },
              "does not match the signed header digest"},
             {[](Push& p) {
                  // Renews the digest after the change, so the push passes the digest comparison
                  // and fails on the snapshot's content.
                  p.material.snapshot = {1};
                  p.header.material_digest = protocol::admission_material_record(p.material);
              },
              "refused snapshot_expiry_unreadable"},
         }) {
        // A new object for each case keeps earlier pushes from affecting the answer.
        PushedMaterials materials;
        Push push;
        c.change(push);
        EXPECT_THAT(push.send_to(materials), HasSubstr(c.answer));
        EXPECT_FALSE(materials.use(push.host.key, push.header.material_digest, push.now));
    }
}

TEST(PushedMaterialsTest, RejectsSnapshotsExpiringTooSoonOrTooLate) {
    PushedMaterials materials;
    EXPECT_THAT(Push(7'900).send_to(materials), StartsWith("refused snapshot_expires_within_admission"));
    EXPECT_THAT(Push(125'000).send_to(materials), StartsWith("refused snapshot_expiry_implausibly_far"));
    EXPECT_THAT(Push(119'000).send_to(materials), StartsWith("cached"));
}

}  // namespace
}  // namespace quillomar::pop
