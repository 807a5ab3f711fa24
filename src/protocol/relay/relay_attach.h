#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_errors.h"
#include "protocol/relay/relay_fields.h"

/// How the two TCP legs of a relayed session present themselves. A leg may first ask the relay for a
/// challenge; a controller signs that challenge, and a host its admission material push.
namespace quillomar::protocol {

/// Who attaches, to which host, at which relay.
struct TcpAttachChallengeRequest {
    std::uint64_t connection_id = 0;
    std::string host_id;
    std::string role;  ///< "host" or "client"
    std::string region;
    base::SocketAddress relay_addr;  ///< the relay's TCP address, as the leg dialled it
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

/// A controller's proof that it asked for this leg.
struct TcpClientAuthorization {
    crypto::Ed25519PublicKey controller_public_key{};
    Nonce32 candidate_nonce{};
    std::uint64_t timestamp_us = 0;
    std::uint64_t nonce = 0;
    std::optional<Nonce32> challenge_nonce;  ///< not in version 2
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
/// The host's attach, which has no authorization.
std::expected<Bytes, std::string> encode_tcp_attach_v1(const TcpAttach& attach);
/// The controller's attach.
std::expected<Bytes, std::string> encode_tcp_attach_v3(const TcpAttach& attach);
/// Any version, also the second, which nobody writes any more.
std::expected<TcpAttach, RelayDecodeError> decode_tcp_attach(ByteView payload);

Bytes tcp_attach_preimage(const TcpAttachChallengeRequest& leg, std::uint64_t timestamp_us,
                          std::uint64_t nonce);
Bytes tcp_client_candidate_authz_preimage_v2(const TcpAttachChallengeRequest& leg,
                                             const TcpClientAuthorization& authorization);

}  // namespace quillomar::protocol
