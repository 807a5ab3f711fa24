#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// Messages with which host and controller identify themselves on their TCP connections to a relay. Either
/// side may first request a challenge. The controller signs it; the host includes it in the push of its
/// admission material.
namespace quillomar::protocol {

/// Identifies the connecting side, the host and the relay.
struct TcpAttachChallengeRequest {
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::string role;  ///< "host" or "client"
    std::string region;
    base::SocketAddress relay_addr;  ///< TCP address of the relay that the sender has connected to
    DEBUG_FIELDS(TcpAttachChallengeRequest, connection_id, host_id, role, region, relay_addr)
};
std::expected<Bytes, std::string> encode_tcp_attach_chreq_v1(const TcpAttachChallengeRequest& request);
std::expected<TcpAttachChallengeRequest, RelayDecodeError> decode_tcp_attach_chreq_v1(ByteView payload);

struct TcpAttachChallenge {
    Nonce32 challenge_nonce{};
    std::uint64_t timestamp_us = 0;
    DEBUG_FIELDS(TcpAttachChallenge, challenge_nonce, timestamp_us)
};
Bytes encode_tcp_attach_challenge_v1(const TcpAttachChallenge& challenge);
std::expected<TcpAttachChallenge, std::string> parse_tcp_attach_challenge_v1(ByteView payload);

/// A controller's proof that it has requested this connection.
struct TcpClientAuthorization {
    crypto::Ed25519PublicKey controller_public_key{};
    Nonce32 candidate_nonce{};
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;
    std::optional<Nonce32> challenge_nonce;  ///< std::nullopt in version 2
    crypto::Signature signature{};
    DEBUG_FIELDS(TcpClientAuthorization, controller_public_key, candidate_nonce, timestamp_us, nonce,
                 challenge_nonce, signature)
};

struct TcpAttach : TcpAttachChallengeRequest {
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;
    crypto::Signature signature{};
    std::optional<TcpClientAuthorization> authorization;
    DEBUG_FIELDS(TcpAttach, connection_id, host_id, role, region, relay_addr, timestamp_us, nonce, signature,
                 authorization)
};
/// For hosts, which need no authorization.
std::expected<Bytes, std::string> encode_tcp_attach_v1(const TcpAttach& attach);
/// For controllers.
std::expected<Bytes, std::string> encode_tcp_attach_v3(const TcpAttach& attach);
/// Accepts all versions, including version 2, which current programs no longer send.
std::expected<TcpAttach, RelayDecodeError> decode_tcp_attach(ByteView payload);

Bytes tcp_attach_preimage(const TcpAttachChallengeRequest& leg, std::uint64_t timestamp_us,
                          std::uint64_t nonce);
Bytes tcp_client_candidate_authz_preimage_v2(const TcpAttachChallengeRequest& leg,
                                             const TcpClientAuthorization& authorization);

}  // namespace quillomar::protocol
