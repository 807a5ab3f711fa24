#include "client/keys/controller_change.h"

#include <gtest/gtest.h>

#include "canonical/cbor_decoder.h"
#include "canonical/map_entries.h"
#include "canonical/signed_message.h"
#include "client/testing/in_memory_controller_key.h"
#include "transport/testing/keys.h"

namespace quillomar::client {
namespace {

struct ControllerChange : ::testing::Test {
    const testing::InMemoryControllerKey one{testing::seed(1)}, other{testing::seed(2)};
    ControllerChangeRequest request{
        .account_id = "account-1",
        .authorizing_decision_id = "decision-1",
        .from_controller_state_epoch = 7,
        .target_controller_state_epoch = 8,
        .issued_at_ms = 1'700'000'000'000,
        .not_before_ms = 1'700'000'000'000,
        .not_after_ms = 1'700'000'600'000,
        .proposed_controllers = {one.canonical_pubkey_bytes(), other.canonical_pubkey_bytes()}};

    auto build(std::vector<const ControllerKeyCustody*> signers) {
        return build_controller_change_artifact(request, signers);
    }
    std::string refusal(std::vector<const ControllerKeyCustody*> signers) {
        const auto artifact = build(std::move(signers));
        return artifact ? "none" : artifact.error().code;
    }
};

TEST_F(ControllerChange, ControllersCanSignInAnyOrder) {
    const auto artifact = build({&one, &other}).value();
    std::ranges::reverse(request.proposed_controllers);
    const auto again = build({&other, &one}).value();
    EXPECT_EQ(artifact.body, again.body);
    EXPECT_EQ(artifact.signature_set, again.signature_set);
    EXPECT_TRUE(std::ranges::is_sorted(artifact.signer_pubkey_digests));

    const auto signatures = canonical::decode_canonical_limited(artifact.signature_set).value();
    const auto& entries = *signatures.as<canonical::ZqCborValue::Array>();
    ASSERT_EQ(entries.size(), 2u);
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto entry = canonical::as_map_entries(entries[i]).value();
        const auto& signer =
            one.controller_pubkey_digest() == artifact.signer_pubkey_digests[i] ? one : other;
        crypto::Signature signature;
        std::ranges::copy(*entry.bytes_field("signature"), signature.begin());
        EXPECT_TRUE(canonical::is_signed_by(signer.public_key(), "ZQ-controller-change-auth-v1",
                                            artifact.body, signature));
        EXPECT_TRUE(std::ranges::equal(*entry.bytes_field("signer_pubkey_digest"),
                                       artifact.signer_pubkey_digests[i]));
    }
}

TEST_F(ControllerChange, ReportsInvalidRequests) {
    EXPECT_EQ(refusal({&one, &one}), "duplicate_signer");
    request.account_id = "";
    EXPECT_EQ(refusal({&one}), "schema_rejected");
    request.proposed_controllers.push_back(one.canonical_pubkey_bytes());
    EXPECT_EQ(refusal({&one}), "duplicate_controller_pubkey");
    request.proposed_controllers.back()[14] = 'E';
    EXPECT_EQ(refusal({&one}), "invalid_controller_pubkey");
    request.proposed_controllers.clear();
    EXPECT_EQ(refusal({&one}), "empty_proposed_controller_set");
    EXPECT_EQ(refusal({}), "empty_signature_set");
    request.target_controller_state_epoch = 9;
    EXPECT_EQ(refusal({}), "epoch_discontinuity");
    request.extra_fields = {"more"};
    EXPECT_EQ(build({}).error().message, "unknown controller-change field: more");
}

}  // namespace
}  // namespace quillomar::client
