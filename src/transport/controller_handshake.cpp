#include "transport/controller_handshake.h"

#include "base/result.h"
#include "crypto/identifiers.h"
#include "transport/connection_diagnostics.h"
#include "transport/handshake.h"
#include "transport/handshake_frames.h"
#include "transport/handshake_wait.h"
#include "transport/password_authorization.h"

namespace quillomar::transport {

using connect_error::CustodySignFailed;
using connect_error::Protocol;
using protocol::CandidateNonce;
using protocol::HostCapability;
using protocol::HostHelloV2;
using protocol::PayloadType;

namespace {

CandidateNonce random_nonce() {
    CandidateNonce nonce;
    crypto::fill_random(nonce);
    return nonce;
}

/// One handshake, from the first ClientHello to the session's keys.
class Attempt {
 public:
    Attempt(FrameTransport& transport, const ConnectionSigner& signer,
            const ControllerHandshakeRequest& request, const crypto::CryptoSuite& suite)
        : link_{transport, request.connection_id, request.timeout, {}},
          signer_(signer),
          request_(request),
          suite_(suite),
          x25519_(suite.x25519_keygen()),
          nonce_(request.candidate_nonce ? *request.candidate_nonce : random_nonce()) {}

    std::expected<ControllerSessions, ConnectError> run() {
        diagnostic_event("[04]", "handshake_start",
                         {{"transport", "frame"}, {"connection_id", std::to_string(request_.connection_id)}});
        TRY_DO(send_client_hello({}, 1, "ClientHello signer", "build ClientHelloV3 failed"));
        diagnostic_event("[04]", "handshake_client_hello_retry_probe_sent");
        TRY(const Bytes cookie, take_cookie());
        TRY_DO(send_client_hello(cookie, 2, "ClientHello retry signer", "build ClientHelloV3 retry failed"));
        diagnostic_event("[04]", "handshake_client_hello_cookie_sent");

        TRY(host_hello_, take(PayloadType::HsHostHello));
        diagnostic_event("[05]", "handshake_host_hello_received");
        TRY(const HostHelloV2 host, verify_host());
        TRY_DO(verify_capability(host));

        const auto encapsulation = suite_.mlkem_encap(host.mlkem_public);
        if (!encapsulation)
            return fail(connect_error::Crypto{"mlkem_encap: " + base::debug(encapsulation.error())});
        TRY_DO(send_client_auth(host, encapsulation->ciphertext));
        diagnostic_event("[06]", "handshake_client_auth_sent");

        TRY(host_auth_, take(PayloadType::HsHostAuth));
        diagnostic_event("[07]", "handshake_host_auth_received");
        TRY(finished_, take(PayloadType::HsFinished));
        diagnostic_event("[08]", "handshake_finished_received");
        if (!protocol::is_host_auth_v2(host_auth_, nonce_))
            return fail(Protocol{"HostAuth candidate_nonce mismatch"});
        if (!protocol::is_finished_v2(finished_, nonce_))
            return fail(Protocol{"Finished candidate_nonce mismatch"});

        TRY(const crypto::Hash transcript, transcript_hash());
        diagnostic_event("[08]", "handshake_active");
        TRY(ControllerSessions sessions, derive_sessions(host, transcript, encapsulation->shared_secret));
        TRY_DO(show_password(sessions));
        return sessions;
    }

 private:
    std::expected<Bytes, ConnectError> take(PayloadType type) {
        TRY(protocol::Frame frame, recv_expect_draining_stale_with_nonce(link_, type, &nonce_));
        link_.received_messages.push_back(frame.payload);
        return std::move(frame.payload);
    }

    Outcome<ConnectError> send(PayloadType type, std::uint64_t seq, const Bytes& message) {
        return link_.transport.send_frame(handshake_frame(request_.connection_id, type, seq, message));
    }

    Outcome<ConnectError> send_client_hello(ByteView cookie, std::uint64_t seq, std::string_view signer_name,
                                            std::string_view build_error) {
        const auto signature =
            signer_.sign(protocol::client_hello_signature_preimage_v3(nonce_, x25519_.public_key, cookie));
        if (!signature) return fail(CustodySignFailed{signer_name, signature.error()});
        auto hello = protocol::build_client_hello_v3(nonce_, x25519_.public_key, cookie, *signature);
        if (!hello) return fail(Protocol{build_error});
        client_hello_ = *std::move(hello);
        return send(PayloadType::HsClientHello, seq, client_hello_);
    }

    std::expected<Bytes, ConnectError> take_cookie() {
        TRY(const Bytes message, take(PayloadType::HsHelloRetryCookie));
        auto retry = protocol::parse_hello_retry_cookie(message);
        if (!retry) return fail(Protocol{"source_address_cookie_failed"});
        if (retry->candidate_nonce != nonce_)
            return fail(Protocol{"HelloRetryCookie candidate_nonce mismatch"});
        return std::move(retry->cookie);
    }

    protocol::HostSignatureBinding binding() const {
        return {request_.host_id, request_.connection_id, nonce_, client_hello_};
    }

    std::expected<HostHelloV2, ConnectError> verify_host() const {
        const auto host = protocol::parse_host_hello_v2(host_hello_, nonce_);
        if (!host) return fail(Protocol{host.error()});
        if (crypto::derive_device_id_hex(host->identity) != request_.host_id) {
            constexpr std::string_view kMismatch = "host identity pubkey does not match requested host_id";
            diagnostic_event("[05]", "handshake_host_identity_mismatch", {{"error", std::string(kMismatch)}});
            return fail(Protocol{kMismatch});
        }
        const Bytes preimage =
            protocol::host_hello_signature_preimage_v2(binding(), host->x25519_public, host->mlkem_public);
        if (!suite_.ed25519_verify(host->identity, preimage, host->signature)) {
            return fail(Protocol{"HostHello signature not from host identity"});
        }
        diagnostic_event("[05]", "handshake_host_identity_verified");
        return *host;
    }

    /// Rejects hosts of old versions, which sent a session key unencrypted.
    Outcome<ConnectError> verify_capability(const HostHelloV2& host) const {
        const auto capability = protocol::parse_host_capability_v1(host_hello_);
        if (capability && (capability->flags & HostCapability::kEncapsulationExpected) != 0) {
            const Bytes preimage = protocol::host_capability_preimage_v1(binding(), capability->flags);
            if (suite_.ed25519_verify(host.identity, preimage, capability->signature)) return {};
        }
        diagnostic_event("[05]", "handshake_host_key_exposure_refused");
        return fail(connect_error::HostKeyExposureUpgradeRequired{});
    }

    Outcome<ConnectError> send_client_auth(const HostHelloV2& host,
                                           const crypto::MlKemCiphertext& ciphertext) {
        client_auth_ = protocol::client_auth_signed_part(ciphertext);
        const auto signature = signer_.sign(protocol::client_auth_signature_preimage(
            client_auth_, client_hello_, host_hello_, host.x25519_public,
            protocol::client_auth_context(request_.connection_id, nonce_)));
        if (!signature) return fail(CustodySignFailed{"ClientAuth signer", signature.error()});
        base::ByteWriter(client_auth_).bytes(*signature);
        return send(PayloadType::HsClientAuth, 3, client_auth_);
    }

    std::expected<crypto::Hash, ConnectError> transcript_hash() const {
        constexpr auto kSent = MessageDirection::Send;
        constexpr auto kReceived = MessageDirection::Recv;
        const struct {
            MessageDirection direction;
            HandshakeMessageType type;
            const Bytes& message;
            std::string_view refusal;
        } messages[] = {
            {kSent, HandshakeMessageType::ClientHello, client_hello_, "controller rejected ClientHello"},
            {kReceived, HandshakeMessageType::HostHello, host_hello_, "controller rejected HostHello"},
            {kSent, HandshakeMessageType::ClientAuth, client_auth_, "controller rejected ClientAuth"},
            {kReceived, HandshakeMessageType::HostAuth, host_auth_, "controller rejected HostAuth"},
            {kReceived, HandshakeMessageType::Finished, finished_, "controller rejected Finished"},
        };
        Handshake handshake = Handshake::new_controller();
        for (const auto& step : messages) {
            if (!handshake.feed(step.direction, step.type, step.message)) return fail(Protocol{step.refusal});
        }
        if (handshake.state() != HostFsmState::Active)
            return fail(Protocol{"handshake did not reach Active"});
        return handshake.transcript_hash();
    }

    std::expected<ControllerSessions, ConnectError> derive_sessions(
        const HostHelloV2& host, const crypto::Hash& transcript, const crypto::Secret32& mlkem_secret) const {
        const auto x25519_secret = suite_.x25519_dh(x25519_.secret, host.x25519_public);
        if (!x25519_secret)
            return fail(connect_error::Crypto{"x25519_dh: " + base::debug(x25519_secret.error())});
        auto to_host =
            ChannelCipher::derive(transcript, *x25519_secret, mlkem_secret, Direction::ControllerToHost);
        if (!to_host) return fail(connect_error::Session{to_host.error()});
        auto to_controller =
            ChannelCipher::derive(transcript, *x25519_secret, mlkem_secret, Direction::HostToController);
        if (!to_controller) return fail(connect_error::Session{to_controller.error()});
        return ControllerSessions{*std::move(to_host), *std::move(to_controller)};
    }

    Outcome<ConnectError> show_password(ControllerSessions& sessions) {
        if (!request_.password) return {};
        diagnostic_event("[08]", "authorization_password_start");
        TRY_DO(authorize_with_password(link_, sessions.to_host, sessions.to_controller, *request_.password));
        diagnostic_event("[08]", "authorization_password_accepted");
        return {};
    }

    HandshakeLink link_;
    const ConnectionSigner& signer_;
    const ControllerHandshakeRequest& request_;
    const crypto::CryptoSuite& suite_;
    crypto::X25519KeyPair x25519_;
    CandidateNonce nonce_;

    Bytes client_hello_;  ///< last sent version: without the cookie at first, then with it
    Bytes host_hello_;
    Bytes client_auth_;
    Bytes host_auth_;
    Bytes finished_;
};

}  // namespace

std::expected<ControllerSessions, ConnectError> run_controller_handshake(
    FrameTransport& transport, const ConnectionSigner& signer, const ControllerHandshakeRequest& request,
    const crypto::CryptoSuite& suite) {
    return Attempt(transport, signer, request, suite).run();
}

}  // namespace quillomar::transport
