#include "host/relays/attach_worker.h"

#include <gmock/gmock.h>

#include "base/testing/eventually.h"
#include "base/testing/loopback.h"
#include "crypto/identifiers.h"
#include "host/desktop/mock_backend.h"
#include "host/trust/testing/account.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_frame.h"
#include "transport/controller_handshake.h"
#include "transport/testing/keys.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using ::testing::HasSubstr;

/// Connects a host to a relay. The test plays the relay and the controllers.
class AttachWorkerTest : public ::testing::Test {
 protected:
    /// The relay's end of a connection from the host.
    struct Leg {
        std::shared_ptr<base::TcpStream> stream;
        transport::TcpFrameTransport frames{stream, testing::kTimeout};

        /// Returns the next frame that isn't a keepalive.
        Frame read() {
            Frame frame;
            do {
                EXPECT_EQ(frames.recv_frame_with_timeout(frame, testing::kTimeout), true);
            } while (frame.payload_type == PayloadType::TcpAttachKeepalive);
            return frame;
        }
        std::optional<std::string> connect(const transport::DeviceKeySigner& controller,
                                           const AttachWorkerTest& test) {
            const auto sessions = transport::run_controller_handshake(
                frames, controller,
                {test.connection_id_, test.host_->device_id, std::nullopt, std::nullopt, testing::kTimeout});
            return sessions ? std::nullopt : std::optional(transport::message(sessions.error()));
        }
    };
    Leg accept() const {
        auto accepted = relay_.accept(base::monotonic_now() + testing::kTimeout);
        return {std::make_shared<base::TcpStream>(std::move(accepted.value().stream))};
    }
    Leg accept_attached(std::uint64_t nonces_before = 0) const {
        Leg leg = accept();
        const auto attach = protocol::decode_tcp_attach(leg.read().payload).value();
        EXPECT_EQ(attach.region, "SG");
        EXPECT_GT(attach.nonce, nonces_before);
        EXPECT_EQ(attach.relay_addr, address_);
        EXPECT_TRUE(crypto::default_suite().ed25519_verify(
            host_->public_key, protocol::tcp_attach_preimage(attach, attach.timestamp_us, attach.nonce),
            attach.signature));
        return leg;
    }

    AttachContext context() const {
        const TrustedControllerSet trusted = {{controller_.public_key(), std::nullopt}};
        AttachContext context;
        context.host = host_;
        context.materials = materials_;
        context.session.connection_id = connection_id_;
        context.session.admission = std::make_shared<HostAdmission>();
        context.session.create_backend = [] { return std::make_shared<MockBackend>(); };
        context.session.identity = [] { return testing::identity_of(testing::seed(1)); };
        context.session.trust = [trusted] { return HostTrust{trusted, {}, std::nullopt}; };
        return context;
    }
    void SetUp() override { workers_.attach_to({pop_}); }
    void TearDown() override { workers_.end(base::monotonic_now() + testing::kTimeout); }

    const testing::HostState state_;
    const base::TcpListener relay_ = base::TcpListener::bind(testing::kLoopback).value();
    const base::SocketAddress address_ = relay_.local_address().value();
    const PopEntry pop_{"SG", "", address_, address_, {"tcp_relay", "registration_v5"}, {}};
    const std::shared_ptr<const transport::DeviceIdentity> host_ =
        std::make_shared<const transport::DeviceIdentity>(testing::identity_of(testing::seed(1)));
    const std::uint64_t connection_id_ = crypto::derive_connection_id(host_->device_id).value();
    const transport::DeviceKeySigner controller_{testing::seed(2)}, unknown_controller_{testing::seed(3)};
    const std::shared_ptr<AdmissionMaterialTable> materials_ = std::make_shared<AdmissionMaterialTable>();
    AttachWorkers workers_{context()};
};

TEST_F(AttachWorkerTest, ServesControllersThroughTheRelay) {
    workers_.set_registered(true);
    Leg leg = accept_attached();
    EXPECT_NE(leg.connect(unknown_controller_, *this), std::nullopt);
    EXPECT_EQ(leg.connect(controller_, *this), std::nullopt)
        << "the next controller can use the same connection";
    while (leg.read().payload_type != PayloadType::VideoChunk) {
    }
    Leg next = accept_attached();  // for the next controller

    workers_.end(base::monotonic_now() + testing::kTimeout);
    while (leg.read().payload_type != PayloadType::ControlClose) {
    }
}

TEST_F(AttachWorkerTest, NoncesIncreaseAfterARestartWithTheClockSetBack) {
    const std::uint64_t ahead = base::unix_time_us() + 3'600'000'000;
    state_.write(PersistentNonce::kAttaches, std::to_string(ahead));
    AttachWorkers restarted(context());
    restarted.attach_to({pop_});
    restarted.set_registered(true);
    (void)accept_attached(ahead);
    (void)accept_attached(ahead + 1);
    restarted.end(base::monotonic_now() + testing::kTimeout);
}

TEST_F(AttachWorkerTest, RetriesWithoutFloodingTheLog) {
    ::testing::internal::CaptureStderr();
    workers_.set_registered(true);
    for (int i = 0; i < 3; ++i) (void)accept_attached();  // closes the connection immediately
    const Leg leg = accept_attached();
    workers_.end(base::monotonic_now() + testing::kTimeout);
    const std::string said = ::testing::internal::GetCapturedStderr();
    const std::size_t first = said.find("attach ended region=SG");
    EXPECT_NE(first, std::string::npos);
    EXPECT_EQ(said.find("attach ended region=SG", first + 1), std::string::npos) << said;
}

TEST_F(AttachWorkerTest, TriesLessOftenWhileTheRelayRejectsTheHost) {
    workers_.set_registered(true);
    for (int i = 0; i < 7; ++i) (void)accept_attached();  // closes the connection immediately
    EXPECT_FALSE(relay_.accept(base::monotonic_now() + 1s));

    AdmissionDocuments fresh({{1, 2, 3}, {}, {}, {4}, {}});
    fresh.expires_at_ms = base::unix_time_ms() + 60'000;
    materials_->set(std::make_shared<const AdmissionDocuments>(fresh));
    materials_->registered("SG");
    EXPECT_TRUE(relay_.accept(base::monotonic_now() + 2s)) << "the relay has accepted the registration";
}

TEST_F(AttachWorkerTest, StaysReachableIfControllersLeaveImmediately) {
    workers_.set_registered(true);
    for (int i = 0; i < 7; ++i) {
        Leg leg = accept_attached();
        Frame hello;
        hello.connection_id = connection_id_;
        hello.payload_type = PayloadType::HsClientHello;
        EXPECT_TRUE(leg.frames.send_frame(hello));
    }
    EXPECT_TRUE(relay_.accept(base::monotonic_now() + 3s));
}

TEST_F(AttachWorkerTest, DoesntLogThatTheRelayReplacesAnAttach) {
    ::testing::internal::CaptureStderr();
    workers_.set_registered(true);
    std::optional<Leg> replaced = accept_attached();
    AdmissionDocuments fresh({{1, 2, 3}, {}, {}, {4}, {}});
    fresh.expires_at_ms = base::unix_time_ms() + 60'000;
    materials_->set(std::make_shared<const AdmissionDocuments>(fresh));
    materials_->registered("SG");
    std::optional<Leg> current = accept();
    (void)current->read();
    EXPECT_TRUE(current->frames.send_frame(
        protocol::relay_frame(connection_id_, protocol::encode_tcp_attach_challenge_v1({{5, 6}, 7}))));
    EXPECT_TRUE(protocol::decode_tcp_attach(current->read().payload));
    EXPECT_TRUE(protocol::decode_admission_material_push(current->read().payload));
    replaced.reset();
    std::this_thread::sleep_for(500ms);  // the host checks for ended connections every 250 ms
    current.reset();
    const Leg next = accept();
    workers_.end(base::monotonic_now() + testing::kTimeout);
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, Not(HasSubstr("attach writer stopped")));
    EXPECT_THAT(log, Not(HasSubstr("replaced attach ended")));
    EXPECT_THAT(log, HasSubstr("attach ended region=SG")) << "losing the current attach is an error";
}

TEST_F(AttachWorkerTest, DoesntLogThatTheRelayClosesTheAttachAfterASession) {
    ::testing::internal::CaptureStderr();
    workers_.set_registered(true);
    Leg leg = accept_attached();
    EXPECT_EQ(leg.connect(controller_, *this), std::nullopt);
    const Leg next = accept_attached();
    leg.stream->shut_down_writing();
    for (Frame frame;
         leg.frames.recv_frame_with_timeout(frame, testing::kTimeout) == true;) {  // until the host closes it
    }
    std::this_thread::sleep_for(500ms);  // the host checks for ended connections every 250 ms
    workers_.end(base::monotonic_now() + testing::kTimeout);
    const std::string log = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, HasSubstr("controller session over SG"));
    EXPECT_THAT(log, Not(HasSubstr("attach ended")));
}

TEST_F(AttachWorkerTest, RegistersAgainIfTheRelayRejectsTheAttach) {
    materials_->set(std::make_shared<const AdmissionDocuments>(protocol::AdmissionMaterial()));
    workers_.set_registered(true);
    (void)accept_attached();  // closes the connection immediately
    const Leg leg = accept_attached();
    EXPECT_TRUE(materials_->take_reregistration("SG"));
}

TEST_F(AttachWorkerTest, SendsTheRelayMissingAdmissionMaterial) {
    AdmissionDocuments documents({{1, 2, 3}, {}, {}, {4}, {}});
    documents.expires_at_ms = base::unix_time_ms() + 60'000;
    materials_->set(std::make_shared<const AdmissionDocuments>(documents));
    workers_.set_registered(true);
    const Leg early = accept_attached();  // the relay hasn't received the registration yet
    materials_->registered("SG");

    Leg leg = accept();
    EXPECT_EQ(protocol::decode_tcp_attach_chreq_v1(leg.read().payload)->role, "host");
    const protocol::TcpAttachChallenge challenge{{5, 6}, 7};
    const auto send = [&](Bytes message) {
        EXPECT_TRUE(leg.frames.send_frame(protocol::relay_frame(connection_id_, std::move(message))));
    };
    send(protocol::encode_tcp_attach_challenge_v1(challenge));
    EXPECT_TRUE(protocol::decode_tcp_attach(leg.read().payload));
    const auto push = protocol::decode_admission_material_push(leg.read().payload).value();
    EXPECT_EQ(push.attach_challenge, challenge.challenge_nonce);
    EXPECT_EQ(push.material_digest, documents.digest);
    EXPECT_TRUE(crypto::default_suite().ed25519_verify(
        host_->public_key, protocol::admission_material_push_preimage(push), push.signature));
    Bytes envelope(protocol::encode_admission_envelope(documents.content)->size());
    ASSERT_TRUE(leg.stream->read_exact(envelope, base::monotonic_now() + testing::kTimeout));
    EXPECT_EQ(envelope, protocol::encode_admission_envelope(documents.content));

    send(protocol::encode_admission_material_ack({documents.digest, true}));
    const auto known = [&] {
        return materials_->acknowledged_digest("SG", base::unix_time_ms()) == documents.digest;
    };
    for (const Instant end = base::monotonic_now() + testing::kTimeout;
         !known() && base::monotonic_now() < end;) {
        std::this_thread::yield();
    }
    EXPECT_TRUE(known());
    EXPECT_EQ(leg.connect(controller_, *this), std::nullopt);
}

}  // namespace
}  // namespace quillomar::host
