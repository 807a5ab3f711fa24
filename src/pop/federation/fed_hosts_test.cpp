#include "pop/federation/fed_hosts.h"

#include <gtest/gtest.h>

#include "pop/federation/fed_proof.h"
#include "transport/testing/keys.h"

namespace quillomar::pop {
namespace {

class WaitingHostLeg final : public TcpRelay {
 public:
    std::optional<std::uint64_t> waiting_host(std::uint64_t) override { return nonce; }
    std::optional<std::uint64_t> nonce = 5;
};

class FedHostsTest : public ::testing::Test {
 protected:
    static constexpr std::uint64_t kNowMs = 1'000'000;

    FedHostsTest() { bind(TrustedControllers{{controller.public_key}}); }

    void bind(AttachRegime regime) { bindings.bind(connection_id, host.public_key, std::move(regime)); }

    std::string open(std::uint8_t nonce = 0) {
        request.candidate_nonce[0] = nonce;
        auto opened = hosts.open(request, {1, 1}, now, kNowMs);
        if (!opened) return std::string(opened.error());
        attempt = *std::move(opened);
        return "";
    }
    crypto::Signature proof() const {
        protocol::TcpClientAuthorization authorization;
        authorization.controller_public_key = attempt.open.controller_public_key;
        authorization.candidate_nonce = attempt.open.candidate_nonce;
        authorization.challenge_nonce = attempt.challenge;
        const Bytes preimage = tcp_client_candidate_authz_preimage_v2(
            {connection_id, host.device_id, "client", "HK", hosts.home().relay_addr}, authorization);
        return crypto::default_suite().ed25519_sign(controller.secret_key, preimage);
    }
    std::string admit(ByteView bytes) {
        auto admitted = hosts.admit(attempt, bytes, tcp, now, kNowMs);
        if (!admitted) return std::string(admitted.error());
        admission = *std::move(admitted);
        return "";
    }

    const transport::DeviceIdentity host = testing::identity_of(testing::seed(1));
    const transport::DeviceIdentity controller = testing::identity_of(testing::seed(2));
    const std::uint64_t connection_id = crypto::derive_connection_id(host.device_id).value();
    protocol::FedAttemptOpen request{connection_id, host.device_id, controller.public_key, {}, "SG", {}};
    HostBindings bindings;
    WaitingHostLeg tcp;
    FedHosts hosts{{"HK", {base::IpAddress::v4(8, 8, 8, 8), 21230}}, bindings};
    Instant now = Instant() + 1h;
    FedAttempt attempt;
    FedAdmission admission;
};

TEST_F(FedHostsTest, AdmitsControllersThatAnswerTheChallengeInTime) {
    ASSERT_EQ(open(), "");
    now += 15s;
    ASSERT_EQ(admit(proof()), "");
    EXPECT_EQ(admission.attach_nonce, 5u);
    EXPECT_EQ(hosts.sessions(host.device_id), 1u);
    hosts.release(admission);
    now += 16s;
    hosts.sweep(now);
    EXPECT_EQ(hosts.size(), 0u);
}

TEST_F(FedHostsTest, ReportsWhyAProofIsRejected) {
    ASSERT_EQ(open(), "");
    const crypto::Signature good = proof();
    EXPECT_EQ(admit(ByteView(good).first(63)), "bad proof length");
    crypto::Signature other = good;
    other[0] ^= 1;
    EXPECT_EQ(admit(other), "bad_signature");
    tcp.nonce.reset();
    EXPECT_EQ(admit(good), "no_live_attach");
    tcp.nonce = 5;
    EXPECT_EQ(admit(good), "");
    EXPECT_EQ(admit(good), "no_attempt");
    ASSERT_EQ(open(), "");
    EXPECT_EQ(admit(good), "replay");
    now += 15s + 1ns;
    EXPECT_EQ(admit(proof()), "expired");
    EXPECT_EQ(admit(proof()), "no_attempt");
}

TEST_F(FedHostsTest, ChecksTheHostsNewestRegistration) {
    const auto after = [&](AttachRegime regime) {
        bind(TrustedControllers{{controller.public_key}});
        EXPECT_EQ(open(), "");
        bind(std::move(regime));
        std::string refusal = admit(proof());
        hosts.forget_attempts(host.device_id);
        EXPECT_EQ(open(), refusal == "generation_changed" ? "" : refusal);
        hosts.forget_attempts(host.device_id);
        return refusal;
    };
    EXPECT_EQ(after(TrustedControllers{}), "token_untrusted_key");
    EXPECT_EQ(after(RendezvousOnly{}), "rendezvous_only_no_controller");
    EXPECT_EQ(after(AdmittedSnapshot{}), "snapshot_lifetime_exceeded");
    EXPECT_EQ(after(TrustedControllers{{controller.public_key}}), "generation_changed");

    ASSERT_EQ(open(), "");
    bindings.remove(connection_id);
    EXPECT_EQ(admit(proof()), "host_id_bridge_mismatch");
    EXPECT_EQ(open(1), "unknown_host");
}

TEST_F(FedHostsTest, LimitsAttemptsToEightPerHost) {
    for (std::uint8_t i = 0; i < 8; ++i) EXPECT_EQ(open(i), "");
    EXPECT_EQ(open(7), "duplicate_attempt");
    EXPECT_EQ(open(8), "capacity_exceeded");
    now += 16s;
    EXPECT_EQ(open(7), "");
}

TEST_F(FedHostsTest, RemovedHostCantBeJoined) {
    ASSERT_EQ(open(), "");
    ASSERT_EQ(admit(proof()), "");
    hosts.remove(host.device_id);
    EXPECT_FALSE(hosts.join(admission, nullptr));
}

}  // namespace
}  // namespace quillomar::pop
