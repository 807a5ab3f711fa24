#pragma once

#include <memory>
#include <optional>
#include <string>

#include "crypto/identifiers.h"
#include "protocol/handshake/handshake_records.h"
#include "protocol/relay/address_challenge.h"
#include "transport/frame_transport.h"

namespace quillomar::e2e {

/// A controller with its own address that doesn't know any secret of the host.
class UnknownController {
 public:
    using Frame = protocol::Frame;
    using PayloadType = protocol::PayloadType;

    UnknownController(const std::string& host_id, const std::string& host, const std::string& own_address)
        : connection_id_(crypto::derive_connection_id(host_id).value()),
          transport_(std::make_shared<base::UdpSocket>(
                         base::UdpSocket::bind(*base::SocketAddress::parse(own_address + ":0")).value()),
                     *base::SocketAddress::parse(host)) {}

    /// Proves to a relay that it receives at its address, because relays prefer such controllers.
    void prove_address() {
        if (!transport_.send_frame(frame(PayloadType::HsClientHello, {}))) return;
        auto answer = transport_.recv_frame_for_handshake_drain(base::monotonic_now() + 200ms);
        const auto* challenge = answer ? std::get_if<Frame>(&*answer) : nullptr;
        const auto token = challenge ? protocol::parse_address_challenge(challenge->payload)
                                     : std::optional<std::string_view>();
        if (token)
            send(frame(PayloadType::StunMsg, to_bytes(bytes_of(protocol::build_address_echo(*token)))));
    }

    /// Returns a ClientHello with a cookie for this address.
    std::optional<Frame> hello() {
        protocol::CandidateNonce nonce;
        crypto::fill_random(nonce);
        if (!transport_.send_frame(hello(nonce, {}))) return std::nullopt;
        const Instant deadline = base::monotonic_now() + 200ms;
        while (const auto answer = transport_.recv_frame_for_handshake_drain(deadline)) {
            const auto* retry = std::get_if<Frame>(&*answer);
            if (!retry || retry->payload_type != PayloadType::HsHelloRetryCookie) continue;
            const auto cookie = protocol::parse_hello_retry_cookie(retry->payload);
            if (cookie) return hello(cookie->candidate_nonce, cookie->cookie);
        }
        return std::nullopt;
    }
    Frame client_auth() const {
        Bytes message = protocol::client_auth_signed_part({});
        message.resize(protocol::ClientAuthV2::kLen);
        return frame(PayloadType::HsClientAuth, std::move(message));
    }
    void send(const Frame& frame) { (void)transport_.send_frame(frame); }

 private:
    Frame frame(PayloadType type, Bytes payload) const {
        Frame frame;
        frame.connection_id = connection_id_;
        frame.session_marker = Frame::kMarkerV2;
        frame.payload_type = type;
        frame.payload = std::move(payload);
        return frame;
    }
    Frame hello(const protocol::CandidateNonce& nonce, ByteView cookie) const {
        return frame(PayloadType::HsClientHello,
                     protocol::build_client_hello_v3(nonce, {9}, cookie, {}).value());
    }

    std::uint64_t connection_id_;
    transport::UdpFrameTransport transport_;
};

}  // namespace quillomar::e2e
