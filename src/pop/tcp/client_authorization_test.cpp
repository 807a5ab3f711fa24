#include "pop/tcp/client_authorization.h"

#include <gtest/gtest.h>

#include <functional>

#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

constexpr std::uint64_t kNow = 1'800'000'000'000'000;
const transport::DeviceIdentity kController = testing::identity_of(testing::seed(1));
const protocol::Nonce32 kChallenge{5};

AdmittedSnapshot snapshot() {
    AdmittedSnapshot snapshot;
    snapshot.governance_controllers = {{kController.public_key, {}, true}};
    snapshot.issued_at_ms = kNow / 1000 - 1000;
    snapshot.expires_at_ms = kNow / 1000 + 1000;
    return snapshot;
}

template <typename Result>
std::string_view refusal(const Result& result) {
    return result ? "" : result.error();
}

/// Returns an attach whose authorization is modified before it is signed.
protocol::TcpAttach attach(const std::function<void(protocol::TcpClientAuthorization&)>& change = {}) {
    protocol::TcpAttach attach;
    attach.host_id = "host";
    attach.authorization = {kController.public_key, {7}, kNow, 1, kChallenge, {}};
    if (change) change(*attach.authorization);
    attach.authorization->signature = crypto::default_suite().ed25519_sign(
        kController.secret_key, tcp_client_candidate_authz_preimage_v2(attach, *attach.authorization));
    return attach;
}

TEST(ClientAuthorization, IsRequiredOnlyForHostsWithAnAdmittedSnapshot) {
    const AttachRegime own_list = TrustedControllers{{kController.public_key}}, admitted = snapshot();
    protocol::TcpAttach forged = attach(), anonymous = attach();
    forged.authorization->nonce = 2;
    anonymous.authorization.reset();
    using Authorization = protocol::TcpClientAuthorization;
    const struct {
        std::string_view reason;
        protocol::TcpAttach attach;
        std::optional<protocol::Nonce32> challenge = kChallenge;
    } cases[] = {
        {"v4_missing_client_authz", anonymous},
        {"controller_not_authorized",
         attach([](Authorization& changed) { changed.controller_public_key = {9}; })},
        {"token_stale", attach([](Authorization& changed) { changed.timestamp_us -= 30'000'001; })},
        {"token_challenge_mismatch", attach([](Authorization& changed) { changed.challenge_nonce = {6}; })},
        {"token_challenge_missing", attach([](Authorization& changed) { changed.challenge_nonce.reset(); })},
        {"token_unrequested_challenge", attach(), std::nullopt},
        {"token_challenge_required", attach([](Authorization& changed) { changed.challenge_nonce.reset(); }),
         std::nullopt},
        {"token_invalid", forged},
    };
    ClientAuthzReplayCache replays;
    for (const auto& one : cases) {
        const auto check = [&](const AttachRegime& regime) {
            return check_client_attach_authz(one.attach, regime, one.challenge, replays, kNow);
        };
        EXPECT_EQ(refusal(check(admitted)), one.reason);
        const auto let_through = check(own_list);
        EXPECT_TRUE(let_through && !*let_through) << one.reason;
        EXPECT_EQ(refusal(check(RendezvousOnly{})), "rendezvous_only_no_controller");
    }

    const auto authorized = check_client_attach_authz(attach(), admitted, kChallenge, replays, kNow);
    ASSERT_TRUE(authorized && *authorized);
    EXPECT_EQ((*authorized)->candidate_nonce, protocol::Nonce32{7});
    const auto replayed = check_client_attach_authz(attach(), admitted, kChallenge, replays, kNow + 1);
    EXPECT_EQ(refusal(replayed), "token_replay");
}

TEST(ClientAuthorization, OneControllerCantEvictOthersFromTheReplayCache) {
    ClientAuthzReplayCache replays;
    protocol::TcpClientAuthorization busy{{1}, {}, kNow, 0, {}, {}}, quiet{{2}, {}, kNow, 0, {}, {}};
    EXPECT_TRUE(replays.record(quiet, kNow));
    for (std::uint32_t i = 0; i < 20'000; ++i) {
        base::put_big_endian(busy.signature.data(), i);
        ASSERT_TRUE(replays.record(busy, kNow));
    }
    EXPECT_FALSE(replays.record(busy, kNow));
    EXPECT_FALSE(replays.record(quiet, kNow));
    EXPECT_TRUE(replays.record(quiet, kNow + 61'000'000)) << "the authorization has expired";
}

}  // namespace
}  // namespace quillomar::pop
