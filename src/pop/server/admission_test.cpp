#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "pop/admission/testing/admission_material.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "pop/server/testing/running_relay.h"
#include "pop/tcp/testing/tcp_peer.h"
#include "pop/testing/fake_host.h"

namespace quillomar::pop {
namespace {

using protocol::PayloadType;
using protocol::RegStatusCode;
using testing::FakeHost;
using testing::KeyHolder;
using testing::Peer;
using testing::TcpPeer;

const std::string kRegion = "TEST";
const base::SocketAddress kAdvertised = base::SocketAddress::parse("192.0.2.1:21230").value();

/// A relay with a trust reader, and a host whose account the trust reader knows.
class AdmissionTest : public ::testing::Test {
 protected:
    AdmissionTest() {
        reader_.configure(environment_);
        start_relay(10s);
    }

    void start_relay(std::chrono::milliseconds patience_with_reader) {
        environment_.set("QUILLOMAR_POP_TRUST_READER_TIMEOUT_MS",
                         std::to_string(patience_with_reader.count()));
        ServeSettings settings;
        settings.bind = settings.probe_bind = testing::kLoopback;
        settings.tcp_bind = testing::kLoopback;
        settings.region = kRegion;
        settings.advertised_relay = settings.advertised_tcp_relay = kAdvertised;
        settings.signing_key = KeyHolder(8).seed;
        settings.cookie_keys = {KeyHolder(9).seed};
        settings.trust_reader = read_trust_reader_settings(true).value();
        relay_.emplace(settings);
        at_host_.emplace(relay_->address());
        controller_.emplace(relay_->address());
    }

    protocol::AdmissionMaterial new_material() const {
        return testing::AccountMaterial(host_.key, KeyHolder(3), base::unix_time_ms()).signed_by(account_);
    }
    /// Registers with these documents and returns the relay's answer.
    RegStatusCode enter(const protocol::AdmissionMaterial* material = nullptr) const {
        const crypto::Hash digest = material ? admission_material_record(*material) : crypto::Hash();
        at_host_->send(host_.registration_v5(kRegion, {}, digest));
        const auto cookie = next_status().cookie;
        at_host_->send(host_.registration_v5(kRegion, cookie, digest));
        return next_status().status;
    }
    protocol::RegStatus next_status() const {
        while (true) {  // skips the relay's report of the host's address
            const Bytes answer = at_host_->receive();
            if (answer.empty()) throw std::runtime_error("the relay doesn't answer");
            const auto frame = protocol::Frame::decode(answer).value_or(protocol::Frame());
            if (const auto status = protocol::parse_regstatus_v1(frame.payload)) return *status;
        }
    }
    /// Opens a TCP connection that announces these documents.
    TcpPeer announce(const protocol::AdmissionMaterial& material) const {
        TcpPeer leg(relay_->tcp_address());
        leg.send(host_.tcp_challenge_request(kRegion, kAdvertised));
        const auto challenge = protocol::parse_tcp_attach_challenge_v1(leg.receive_frame().payload);
        leg.send(host_.tcp_attach(kRegion, kAdvertised));
        leg.send(host_.material_push(material, challenge.value().challenge_nonce));
        return leg;
    }
    bool push(const protocol::AdmissionMaterial& material) const {
        const TcpPeer leg = announce(material);
        const Bytes envelope = protocol::encode_admission_envelope(material).value();
        for (const std::uint8_t byte : envelope) leg.write({&byte, 1});
        const auto ack = protocol::parse_admission_material_ack(leg.receive_frame().payload);
        return ack && ack->cached;
    }
    /// Waits until the relay forwards a controller's frames to the host, or no longer does if `expected` is
    /// false.
    ::testing::AssertionResult becomes_reachable(bool expected = true) const {
        return testing::eventually(expected ? "a reachable host" : "an unreachable host",
                                   [&] { return hello_arrives() == expected; });
    }
    bool hello_arrives() const {
        protocol::CandidateNonce nonce;
        crypto::fill_random(nonce);
        controller_->send(PayloadType::HsClientHello, host_.connection_id,
                          protocol::build_client_hello_v3(nonce, {}, {}, {}).value());
        while (true) {
            const Bytes next = at_host_->receive(50ms);
            if (next.empty()) return false;
            const auto frame = protocol::Frame::decode(next);
            if (frame && frame->payload_type == PayloadType::HsClientHello) return true;
        }
    }

    const KeyHolder account_{1};
    const FakeHost host_{1};
    testing::TrustReaderService reader_{account_};
    testing::ScopedEnvironment environment_;
    std::optional<testing::RunningRelay> relay_;
    std::optional<Peer> at_host_, controller_;
};

TEST_F(AdmissionTest, HostIsPublishedWhileItsAccountVouchesForIt) {
    EXPECT_EQ(enter(), RegStatusCode::MaterialRequired);
    EXPECT_FALSE(hello_arrives());
    const auto material = new_material();
    ASSERT_TRUE(push(material));
    EXPECT_EQ(enter(&material), RegStatusCode::RendezvousOk);
    EXPECT_TRUE(becomes_reachable());

    reader_.deny("revoked");
    EXPECT_EQ(enter(&material), RegStatusCode::RendezvousOk) << "the admission is still pending";
    Instant end = base::monotonic_now() + testing::kTimeout;
    auto status = RegStatusCode::RendezvousOk;
    while (status == RegStatusCode::RendezvousOk && base::monotonic_now() < end) {
        EXPECT_TRUE(becomes_reachable(false));  // otherwise the frame may only have been delayed
        status = enter(&material);
    }
    EXPECT_EQ(status, RegStatusCode::AdmissionDenied);

    reader_.admit();
    end = base::monotonic_now() + testing::kTimeout;
    do {
        enter(&material);  // the last denial may arrive late, and applies to this query, too
    } while (!hello_arrives() && base::monotonic_now() < end);
    EXPECT_TRUE(hello_arrives());
}

TEST_F(AdmissionTest, FailingTrustReaderChangesNothing) {
    start_relay(300ms);
    const auto material = new_material();
    enter();
    ASSERT_TRUE(push(material));
    const std::vector<testing::HttpServer::Answer> faults = {
        {.status = 503}, {.never = true}, {.body = R"({"domain":"ZQ-host-admission-outcome-v1"})"}};
    const auto ask_in_vain = [&] {
        for (const auto& fault : faults) {
            reader_.misbehave(fault);
            const std::size_t before = reader_.requests();
            const auto was_asked = [&] { return reader_.requests() >= before + 2; };
            EXPECT_TRUE(testing::eventually("two requests", [&] {
                enter(&material);  // again if the relay's timeout was too short for a busy machine
                return testing::eventually("", was_asked, 500ms);
            }));
        }
    };
    ask_in_vain();
    EXPECT_FALSE(hello_arrives());
    reader_.misbehave({});
    EXPECT_TRUE(testing::eventually("a reachable host", [&] {
        enter(&material);  // registers again in case the trust reader was only too slow
        return hello_arrives();
    }));
    ask_in_vain();
    EXPECT_TRUE(hello_arrives());
}

TEST_F(AdmissionTest, HostCanSendMaterialWithItsRegistration) {
    at_host_->send(host_.registration(kRegion, new_material()));
    EXPECT_TRUE(becomes_reachable());
}

TEST_F(AdmissionTest, ForgedOrOversizedMaterialClosesTheConnection) {
    enter();
    const auto material = new_material();
    Bytes envelope = protocol::encode_admission_envelope(material).value();
    for (const std::size_t spoilt : {std::size_t{9}, envelope.size() - 1}) {  // its length, its last byte
        const TcpPeer leg = announce(material);
        Bytes forged = envelope;
        forged[spoilt] ^= 1;
        leg.write(forged);
        EXPECT_TRUE(leg.ends());
    }
    const TcpPeer leg = announce(material);
    leg.write(protocol::encode_admission_envelope(
                  testing::AccountMaterial(host_.key, KeyHolder(4), 1).signed_by(account_))
                  .value());
    EXPECT_TRUE(leg.ends()) << "the material doesn't match the announced digest";
    EXPECT_EQ(enter(&material), RegStatusCode::MaterialRequired);
}

}  // namespace
}  // namespace quillomar::pop
