#include "client/connect/relay_tcp_path.h"

#include <bit>
#include <functional>

#include "protocol/relay/federation_request.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_frame.h"

namespace quillomar::client {
namespace {

using protocol::Frame;
using transport::ConnectError;
using transport::connect_error::CustodySignFailed;
using transport::connect_error::Io;
using transport::connect_error::Protocol;

constexpr Duration kChallengeWait = 750ms;

ConnectError other_path_answered() { return Protocol{"the host has answered on another path"}; }

/// The TCP connection to a relay during the handshake.
class RelayTcpConnection : public transport::TcpFrameTransport {
 public:
    static std::expected<std::unique_ptr<RelayTcpConnection>, ConnectError> open(
        ConnectionAttempt& attempt, const base::SocketAddress& relay, const std::stop_token& stop = {}) {
        const Duration timeout = attempt.params.timeout;
        auto stream = base::TcpStream::connect(relay, timeout, stop);
        if (!stream) return fail(Io{stream.error()});
        if (const auto set = stream->set_no_delay(true); !set) return fail(Io{set.error()});
        return std::make_unique<RelayTcpConnection>(
            attempt, std::make_shared<base::TcpStream>(*std::move(stream)), stop);
    }
    RelayTcpConnection(ConnectionAttempt& attempt, std::shared_ptr<base::TcpStream> stream,
                       const std::stop_token& stop)
        : TcpFrameTransport(stream, attempt.params.timeout),
          attempt_(attempt),
          stream_(std::move(stream)),
          close_(stop, [this] { stream_->shut_down(); }) {}

    Outcome<ConnectError> send_frame(const Frame& frame) override {
        attempt_.password_sent |= frame.payload_type == protocol::PayloadType::AuthPassword;
        return TcpFrameTransport::send_frame(frame);
    }
    std::expected<transport::DrainedFrame, ConnectError> recv_frame_for_handshake_drain(
        Instant deadline) override {
        TRY(transport::DrainedFrame received, TcpFrameTransport::recv_frame_for_handshake_drain(deadline));
        if (!attempt_.claim_first_answer()) return fail(other_path_answered());
        const auto* frame = std::get_if<Frame>(&received);
        auto refusal = frame != nullptr ? refusal_in(*frame) : std::nullopt;
        if (!refusal) return received;
        attempt_.host_refused = true;
        return fail(*std::move(refusal));
    }
    Outcome<ConnectError> send_record(Bytes record, std::uint64_t timestamp_us) {
        Frame frame = protocol::relay_frame(attempt_.connection_id, std::move(record));
        frame.timestamp_us = timestamp_us;
        return send_frame(frame);
    }

    /// Runs the handshake with the host. The relay only forwards it.
    PathResult run_handshake(const base::SocketAddress& relay, const protocol::CandidateNonce& nonce) {
        TRY(auto keys,
            transport::run_controller_handshake(*this, attempt_.signer, attempt_.handshake(nonce)));
        return ConnectedPath{std::make_unique<TcpFrameTransport>(stream_, attempt_.params.timeout),
                             std::move(keys), ConnectionPath::RelayTcp, relay};
    }

 private:
    ConnectionAttempt& attempt_;
    std::shared_ptr<base::TcpStream> stream_;
    const std::stop_callback<std::function<void()>> close_;
};

std::expected<protocol::Nonce32, ConnectError> take_challenge(RelayTcpConnection& relay_connection,
                                                              std::uint64_t connection_id) {
    Frame frame;
    TRY(const bool received, relay_connection.recv_frame_with_timeout(frame, kChallengeWait));
    if (!received) return fail(Protocol{"tcp attach challenge timeout"});
    if (frame.connection_id != connection_id) return fail(Protocol{"tcp attach challenge cid mismatch"});
    const auto challenge = protocol::parse_tcp_attach_challenge_v1(frame.payload);
    if (!challenge) return fail(Protocol{"tcp attach challenge parse failed"});
    return challenge->challenge_nonce;
}

std::expected<crypto::Signature, ConnectError> sign(const ConnectionAttempt& attempt,
                                                    std::string_view context, ByteView preimage) {
    const auto signature = attempt.signer.sign(preimage);
    if (!signature) return fail(CustodySignFailed{context, signature.error()});
    return *signature;
}

}  // namespace

PathResult attach_to_relay(ConnectionAttempt& attempt, const base::SocketAddress& relay,
                           const std::string& region, const std::stop_token& stop) {
    TRY(const auto relay_connection, RelayTcpConnection::open(attempt, relay, stop));
    protocol::TcpAttach attach;
    protocol::TcpAttachChallengeRequest& request = attach;
    request = {attempt.connection_id, attempt.params.host_id, "client", region, relay};
    attach.timestamp_us = base::unix_time_us();
    attach.nonce = attach.timestamp_us ^ std::rotr(attempt.connection_id, 33);
    auto attach_request = protocol::encode_tcp_attach_chreq_v1(request);
    if (!attach_request) return fail(transport::connect_error::ProtocolDetail{attach_request.error()});
    TRY_DO(relay_connection->send_record(*std::move(attach_request), attach.timestamp_us));

    protocol::TcpClientAuthorization& proof = attach.authorization.emplace();
    TRY(proof.challenge_nonce, take_challenge(*relay_connection, attempt.connection_id));
    if (attempt.other_path_answered_first()) return fail(other_path_answered());
    proof.controller_public_key = attempt.signer.public_key();
    proof.timestamp_us = attach.timestamp_us;
    crypto::fill_random(proof.candidate_nonce);
    std::array<std::uint8_t, 8> token;
    crypto::fill_random(token);
    proof.nonce = base::ByteReader(token).u64();
    TRY(attach.signature, sign(attempt, "tcp attach signer",
                               protocol::tcp_attach_preimage(request, attach.timestamp_us, attach.nonce)));
    TRY(proof.signature, sign(attempt, "tcp attach authz signer",
                              protocol::tcp_client_candidate_authz_preimage_v2(request, proof)));
    auto record = protocol::encode_tcp_attach_v3(attach);
    if (!record) return fail(Protocol{"tcp attach v3 encode failed"});
    TRY_DO(relay_connection->send_record(*std::move(record), attach.timestamp_us));
    return relay_connection->run_handshake(relay, proof.candidate_nonce);
}

PathResult attach_to_other_region(ConnectionAttempt& attempt, const protocol::FederatedReply& agreed) {
    TRY(const auto relay_connection, RelayTcpConnection::open(attempt, agreed.entry_tcp_addr));
    protocol::TcpClientAuthorization terms;
    terms.controller_public_key = attempt.signer.public_key();
    terms.candidate_nonce = agreed.candidate_nonce;
    terms.challenge_nonce = agreed.home_challenge_nonce;
    const protocol::TcpAttachChallengeRequest home{attempt.connection_id, attempt.params.host_id, "client",
                                                   agreed.home_region, agreed.home_tcp_addr};
    TRY(const auto proof, sign(attempt, "federated authz signer",
                               protocol::tcp_client_candidate_authz_preimage_v2(home, terms)));
    TRY_DO(relay_connection->send_record(
        protocol::encode_zq_rv1_fed_attach({attempt.connection_id, agreed.candidate_nonce, proof}),
        base::unix_time_us()));
    return relay_connection->run_handshake(agreed.entry_tcp_addr, agreed.candidate_nonce);
}

}  // namespace quillomar::client
