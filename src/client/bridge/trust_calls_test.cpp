/*
 * Checks the calls that sign with the controller key of this computer, from generating the key to
 * the codes with which they refuse. Each test works in its own home with a key store and takes a
 * new key session for each signature, unless a bad session is what it checks. Because refusals are
 * compared by code, the tests also fix which check comes first when several would fail.
 */
#include "client/bridge/trust_calls.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/hex.h"
#include "client/bridge/connecting_calls.h"
#include "client/keys/account_key_files.h"
#include "client/testing/key_store.h"
#include "crypto/suite.h"

namespace quillomar::client::bridge {
namespace {

TEST(TrustCalls, ReportTheControllerKeyAndSignItsProof) {
    testing::HomeWithKeyStore home;
    // The variable picks the folder of the trust state, so a value from outside would lead the
    // test away from its own home.
    home.environment().unset("QUILLOMAR_TRUST_STATE_DIR");
    EXPECT_FALSE(trust_local_status()->controller_key);
    const auto refusal = [](const std::string& account, const std::string& challenge) {
        return trust_sign_device_pop(account, challenge, trust_controller_key_session()).error().code;
    };
    // The session is valid here, so the refusal comes from the missing key alone.
    EXPECT_EQ(refusal("account-1", "challenge"), "no_controller_key");

    const auto key = trust_generate_controller_key("account-1", "laptop").value();
    EXPECT_EQ(trust_local_status()->controller_key, key);
    const auto pop = trust_sign_device_pop("account-1", "challenge", trust_controller_key_session());
    ASSERT_TRUE(pop) << pop.error().message;
    EXPECT_EQ(pop->message, "ZQ-device-pop-v1\naccount-1\n" + key.controller_raw_pubkey_hex + "\nchallenge");
    crypto::Ed25519PublicKey public_key;
    crypto::Signature signature;
    std::ranges::copy(base::from_hex(key.controller_raw_pubkey_hex).value(), public_key.begin());
    std::ranges::copy(base::from_base64(pop->signature).value(), signature.begin());
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(public_key, bytes_of(pop->message), signature));

    EXPECT_EQ(refusal("", "challenge"), "token_expired");
    // Line breaks separate the four parts of the signed message, so a challenge with a break of
    // its own is refused.
    EXPECT_EQ(refusal("account-1", "chall\nenge"), "controller_custody");
    EXPECT_EQ(trust_sign_device_pop("account-1", "challenge", -1).error().code, "auth_canceled");
}

TEST(TrustCalls, ConnectingNeverUsesAnotherAccountsKey) {
    testing::HomeWithKeyStore home;
    home.environment().unset("QUILLOMAR_TRUST_STATE_DIR");
    ASSERT_TRUE(trust_generate_controller_key("account-1", "laptop"));
    AccountKeyFiles::choose({.account_id = "account-2"});
    ConnectParams params;
    params.identity.secret_key.resize(32);
    params.identity.public_key.resize(32);
    const auto session = connect_v2(params, trust_controller_key_session());
    EXPECT_EQ(session.error().code, "account_mismatch");
    // The choice is static and outlives the test, so it is undone here. EXPECT_EQ doesn't return
    // early, so a wrong code above doesn't skip this line.
    AccountKeyFiles::choose({});
}

TEST(TrustCalls, ExportASignedControllerChange) {
    testing::HomeWithKeyStore home;
    home.environment().unset("QUILLOMAR_TRUST_STATE_DIR");
    const auto key = trust_generate_controller_key("account-1", "laptop").value();
    ControllerChangeArtifactRequestDto request{
        .account_id = "account-1",
        .authorizing_decision_id = "decision-1",
        .from_controller_state_epoch = 1,
        .target_controller_state_epoch = 2,
        .issued_at_ms = 1,
        .not_before_ms = 1,
        .not_after_ms = 2,
        .client_reference = "mine",
        .proposed_controller_pubkeys = {key.canonical_controller_pubkey},
        .extra_fields = {}};
    const auto exported = trust_export_controller_change_artifact(request, trust_controller_key_session());
    ASSERT_TRUE(exported) << exported.error().message;
    EXPECT_EQ(exported->signer_pubkey_digests, std::vector{key.controller_pubkey_digest});
    EXPECT_EQ(exported->client_reference, "mine");

    // Takes the request by reference, so the changes below add up.
    const auto refusal = [&](std::int64_t session) {
        return trust_export_controller_change_artifact(request, session).error().code;
    };
    EXPECT_EQ(refusal(-1), "auth_canceled");
    request.account_id = "account-2";
    EXPECT_EQ(refusal(trust_controller_key_session()), "account_mismatch");
    // One byte is too short for a key. The account is still the wrong one, so this also shows that
    // the keys are parsed before the account is compared.
    request.proposed_controller_pubkeys = {"00"};
    EXPECT_EQ(refusal(trust_controller_key_session()), "invalid_bundle");
}

}  // namespace
}  // namespace quillomar::client::bridge
