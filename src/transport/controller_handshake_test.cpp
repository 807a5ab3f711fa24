#include "transport/controller_handshake.h"

#include "base/testing/loopback.h"
#include "base/testing/vectors.h"
#include "crypto/mlkem768.h"
#include "protocol/handshake/handshake_chunks.h"
#include "transport/testing/loopback_host.h"

namespace quillomar::transport {
namespace {

using protocol::Frame;
using protocol::PayloadType;
using testing::LoopbackHost;

const DeviceKeySigner kController(testing::seed(2));
const DeviceKeySigner kOtherController(testing::seed(3));

ControllerHandshakeRequest request_to(const LoopbackHost& host) {
    return {host.connection_id, host.identity.device_id, std::nullopt, std::nullopt};
}

ControllerHandshakeRequest with_password(const LoopbackHost& host, std::string_view password) {
    ControllerHandshakeRequest request = request_to(host);
    request.password = protocol::AuthPasswordSubmit{0, {password.begin(), password.end()}};
    return request;
}

/// Returns true if the receiver can decrypt a frame that the sender has encrypted.
bool passes(ChannelCipher& sender, ChannelCipher& receiver) {
    Frame frame;
    frame.seq = sender.next_send_seq(protocol::Channel::Control);
    frame.payload = {1, 2, 3};
    return sender.encrypt_frame(frame) && receiver.decrypt_frame(frame) && frame.payload == Bytes{1, 2, 3};
}

TEST(ControllerHandshake, BothSidesDeriveTheSameKeys) {
    LoopbackHost host;
    host.trusted = {kOtherController.public_key(), kController.public_key()};
    auto sessions = run_controller_handshake(host, kController, request_to(host));
    ASSERT_TRUE(sessions) << message(sessions.error());
    EXPECT_EQ(host.handshake->state(), HostFsmState::Active);
    EXPECT_EQ(host.judgement->controller_key, kController.public_key());
    EXPECT_TRUE(passes(sessions->to_host, host.sessions->receive));
    EXPECT_TRUE(passes(host.sessions->send, sessions->to_controller));
}

crypto::Secret32 secret_of(const testing::Json& hex) {
    return crypto::Secret32(ByteView(testing::vector_bytes(hex)).first<32>());
}

/// Returns the keys of the test vectors instead of random ones.
class KeysOfTestVector : public crypto::CryptoSuite {
 public:
    KeysOfTestVector(const testing::Json& given, const char* x25519) : vector_(given), x25519_(x25519) {}

    crypto::X25519KeyPair x25519_keygen() const override {
        crypto::X25519KeyPair pair{secret(x25519_), {}};
        crypto_scalarmult_base(pair.public_key.data(), pair.secret.data());
        return pair;
    }
    crypto::MlKemKeyPair mlkem_keygen() const override {
        return crypto::mlkem768::keygen(secret("mlkem768_d").view(), secret("mlkem768_z").view());
    }
    std::expected<crypto::MlKemEncapsulation, crypto::CryptoError> mlkem_encap(
        const crypto::MlKemPublicKey& peer) const override {
        return crypto::mlkem768::encapsulate(peer, secret("mlkem768_m").view());
    }

    crypto::Secret32 secret(const char* name) const { return secret_of(vector_.at(name)); }

 private:
    const testing::Json& vector_;
    const char* x25519_;
};

TEST(ControllerHandshake, MatchesTheTestVectors) {
    std::map<std::string, testing::Json> vectors;
    for (const auto& vector : testing::load_vectors("vectors/handshake.json"))
        vectors[vector.at("name")] = vector;
    auto bytes_of_vector = [&](const char* name) {
        return testing::vector_bytes(vectors.at(name).at("bytes"));
    };
    const testing::Json& given =
        vectors.at("Given: keys, nonces and cookie values of all cases below").at("fields");
    const KeysOfTestVector controller_suite(given, "controller_x25519_secret");
    const KeysOfTestVector host_suite(given, "host_x25519_secret");

    const DeviceKeySigner signer(controller_suite.secret("controller_ed25519_seed"));
    LoopbackHost host;
    host.suite = &host_suite;
    host.identity = testing::identity_of(host_suite.secret("host_ed25519_seed"));
    host.connection_id = crypto::derive_connection_id(host.identity.device_id).value();
    host.cookie = bytes_of_vector("Source-address cookie");
    host.trusted = {signer.public_key()};
    std::map<PayloadType, Bytes> seen;
    host.from_controller = [&](const Frame& frame) { seen[frame.payload_type] = frame.payload; };
    host.network = [&](const Frame& frame) {
        seen[frame.payload_type] = frame.payload;
        return std::vector{frame};
    };

    ControllerHandshakeRequest request = request_to(host);
    request.candidate_nonce.emplace();
    std::ranges::copy(testing::vector_bytes(given.at("candidate_nonce")), request.candidate_nonce->begin());
    auto sessions = run_controller_handshake(host, signer, request, controller_suite);
    ASSERT_TRUE(sessions) << message(sessions.error());

    // The HostAuth contains the hash of all previous messages.
    EXPECT_EQ(base::to_hex(seen[PayloadType::HsHostAuth]),
              vectors.at("HostAuth").at("bytes").get<std::string>());
    EXPECT_EQ(seen[PayloadType::HsFinished], bytes_of_vector("Finished"));

    const testing::Json& last = vectors.at("Transcript hash after Finished");
    crypto::Hash transcript;
    std::ranges::copy(testing::vector_bytes(last.at("bytes")), transcript.begin());
    ChannelCipher to_host =
        ChannelCipher::derive(transcript, secret_of(last.at("fields").at("x25519_shared_secret")),
                              secret_of(vectors.at("ML-KEM-768 ciphertext").at("fields").at("shared_secret")),
                              Direction::ControllerToHost)
            .value();
    EXPECT_TRUE(passes(sessions->to_host, to_host));
}

TEST(ControllerHandshake, ToleratesRepeatedStaleAndReorderedFrames) {
    LoopbackHost earlier;
    earlier.trusted = {kController.public_key()};
    std::vector<Frame> old_frames;
    earlier.network = [&](const Frame& frame) {
        old_frames.push_back(frame);
        return std::vector{frame};
    };
    ASSERT_TRUE(run_controller_handshake(earlier, kController, request_to(earlier)));

    LoopbackHost host;
    host.password = "correct horse";
    std::optional<Frame> held_back;  // the first chunk of the HostHello arrives after the second one
    host.network = [&](const Frame& frame) {
        std::vector<Frame> arriving;
        if (frame.payload_type == PayloadType::HsHelloRetryCookie) arriving = {old_frames[0]};
        if (frame.payload_type == PayloadType::HsChunk && !held_back) {
            held_back = frame;
            return arriving;
        }
        arriving.push_back(frame);
        if (frame.payload_type == PayloadType::HsChunk) arriving.push_back(*held_back);
        const std::vector<Frame> again = arriving;
        arriving.insert(arriving.end(), again.begin(), again.end());
        return arriving;
    };
    auto sessions = run_controller_handshake(host, kController, with_password(host, "correct horse"));
    ASSERT_TRUE(sessions) << message(sessions.error());
    EXPECT_TRUE(passes(sessions->to_host, host.sessions->receive));
}

/// Changes one byte of the host's message of this type. Reassembles a HostHello first.
void corrupt(LoopbackHost& host, PayloadType type, std::size_t at) {
    auto chunks = std::make_shared<protocol::HsChunkReassembler>(65536);
    host.network = [=](Frame frame) {
        if (frame.payload_type == PayloadType::HsChunk) {
            auto whole = chunks->feed(protocol::HsChunkPacket::decode(frame.payload).value()).value();
            if (!whole) return std::vector<Frame>();
            frame.payload_type = PayloadType::HsHostHello;
            frame.payload = whole->bytes;
        }
        if (frame.payload_type == type) frame.payload.at(at) ^= 1;
        return std::vector{frame};
    };
}

TEST(ControllerHandshake, RejectsAHostThatDoesntProveItsIdentity) {
    const char* kExposure = "host_key_exposure_upgrade_required: ";
    const char* kSignature = "protocol: HostHello signature not from host identity";
    struct Case {
        PayloadType type;
        std::size_t at;
        const char* error;
    };
    const Case cases[] = {
        {PayloadType::HsHelloRetryCookie, 57,
         "rendezvous: expected HsHelloRetryCookie, skipped 1 stale frame(s), timed out"},
        {PayloadType::HsHostHello, 0, "protocol: unsupported_host_hello_version"},
        {PayloadType::HsHostHello, 8,
         "rendezvous: expected HsHostHello, skipped 1 stale frame(s), timed out"},
        {PayloadType::HsHostHello, 40, kSignature},
        {PayloadType::HsHostHello, 72, kSignature},
        {PayloadType::HsHostHello, 1256, "protocol: host identity pubkey does not match requested host_id"},
        {PayloadType::HsHostHello, 1288, kSignature},
        {PayloadType::HsHostHello, 1352, kExposure},
        {PayloadType::HsHostHello, 1363, kExposure},
        {PayloadType::HsHostHello, 1427, kExposure},
        {PayloadType::HsHostAuth, 8, "protocol: HostAuth candidate_nonce mismatch"},
        {PayloadType::HsFinished, 40, "protocol: Finished candidate_nonce mismatch"},
    };
    for (const Case& test : cases) {
        LoopbackHost host;
        host.trusted = {kController.public_key()};
        corrupt(host, test.type, test.at);
        const auto result = run_controller_handshake(host, kController, request_to(host));
        ASSERT_FALSE(result) << test.at;
        EXPECT_TRUE(message(result.error()).starts_with(test.error)) << message(result.error());
    }
}

TEST(ControllerHandshake, TimesOutOnASilentHost) {
    const auto silent = testing::loopback_socket();
    UdpFrameTransport transport(std::make_shared<base::UdpSocket>(testing::loopback_socket()),
                                silent.local_address().value());
    ControllerHandshakeRequest request = request_to(LoopbackHost());
    request.timeout = 20ms;
    const Instant start = base::monotonic_now();
    const auto result = run_controller_handshake(transport, kController, request);
    EXPECT_LT(base::monotonic_now() - start, 3s);
    EXPECT_EQ(message(result.error()),
              "rendezvous: expected HsHelloRetryCookie, skipped 0 stale frame(s), timed out");
}

TEST(ControllerHandshake, AnotherHostCantAnswer) {
    LoopbackHost host;
    host.trusted = {kController.public_key()};
    ControllerHandshakeRequest request = request_to(host);
    host.identity = testing::identity_of(testing::seed(9));
    EXPECT_EQ(message(run_controller_handshake(host, kController, request).error()),
              "protocol: host identity pubkey does not match requested host_id");
}

TEST(ControllerHandshake, UndetectedChangeLeadsToDifferentKeys) {
    LoopbackHost host;
    host.trusted = {kController.public_key()};
    corrupt(host, PayloadType::HsHostAuth, 100);  // the controller doesn't read this byte
    auto sessions = run_controller_handshake(host, kController, request_to(host)).value();
    EXPECT_FALSE(passes(sessions.to_host, host.sessions->receive));
    EXPECT_FALSE(passes(host.sessions->send, sessions.to_controller));
}

TEST(ControllerHandshake, HostRejectsUntrustedControllers) {
    const char* kDenied = "authorization denied: host_authorization_denied";
    LoopbackHost host;
    host.trusted = {kController.public_key()};
    EXPECT_EQ(message(run_controller_handshake(host, kOtherController, request_to(host)).error()), kDenied);

    for (std::size_t at : {8, 1096}) {  // offsets in the ciphertext and in the signature
        host.from_controller = [at](Frame& frame) {
            if (frame.payload_type == PayloadType::HsClientAuth) frame.payload.at(at) ^= 1;
        };
        EXPECT_EQ(message(run_controller_handshake(host, kController, request_to(host)).error()), kDenied);
    }

    // A ClientAuth from a previous handshake is invalid in a new one.
    std::optional<Bytes> recorded;
    host.from_controller = [&](Frame& frame) {
        if (frame.payload_type != PayloadType::HsClientAuth) return;
        if (recorded) frame.payload = *recorded;
        recorded = frame.payload;
    };
    EXPECT_TRUE(run_controller_handshake(host, kController, request_to(host)));
    EXPECT_EQ(message(run_controller_handshake(host, kOtherController, request_to(host)).error()), kDenied);
}

TEST(ControllerHandshake, PasswordAdmitsAnUnknownController) {
    LoopbackHost host;
    host.password = "correct horse";
    auto sessions = run_controller_handshake(host, kOtherController, with_password(host, "correct horse"));
    ASSERT_TRUE(sessions) << message(sessions.error());
    EXPECT_EQ(host.judgement->controller_key, std::nullopt);
    EXPECT_EQ(host.handshake->state(), HostFsmState::Active);
    EXPECT_TRUE(passes(sessions->to_host, host.sessions->receive));

    EXPECT_EQ(message(run_controller_handshake(host, kOtherController, with_password(host, "wrong")).error()),
              "protocol: authorization password denied");
    EXPECT_EQ(host.handshake->state(), HostFsmState::EncryptedChannelPendingPassword);

    host.password_result =
        protocol::encode_auth_password_result({protocol::AuthPasswordResult::Code::LockedOut, 90'000});
    EXPECT_EQ(message(run_controller_handshake(host, kOtherController, with_password(host, "wrong")).error()),
              "protocol: authorization password locked out");
    host.password_result->pop_back();
    EXPECT_EQ(message(run_controller_handshake(host, kOtherController, with_password(host, "wrong")).error()),
              "protocol: authorization password result malformed");
}

TEST(ControllerHandshake, OnlyTheHostCanAnswerAPassword) {
    LoopbackHost host;
    host.password = "correct horse";
    std::size_t plain_answers = 255;
    host.network = [&](const Frame& frame) {
        std::vector<Frame> arriving;
        if (frame.payload_type == PayloadType::AuthPassword) {
            Frame plain = frame;
            plain.flags = 0;
            plain.payload =
                protocol::encode_auth_password_result({protocol::AuthPasswordResult::Code::Accepted});
            arriving.assign(plain_answers, plain);
            Frame forged = frame;
            forged.payload[0] ^= 1;
            arriving.push_back(forged);
        }
        arriving.push_back(frame);
        return arriving;
    };
    EXPECT_TRUE(run_controller_handshake(host, kOtherController, with_password(host, "correct horse")));
    plain_answers = 256;
    EXPECT_EQ(
        message(
            run_controller_handshake(host, kOtherController, with_password(host, "correct horse")).error()),
        "protocol: authorization password result not seen before drain cap");
}

}  // namespace
}  // namespace quillomar::transport
