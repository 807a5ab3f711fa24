#pragma once

#include "crypto/suite.h"
#include "protocol/relay/relay_fields.h"

/// Messages with which a controller reaches a host that is registered in another region: the controller sends
/// a request to the relay in its own region, which forwards it to the host's home relay. The controller then
/// attaches with a proof for the home relay's challenge.
namespace quillomar::protocol {

struct ZqRv1FedRequest {
    std::uint64_t connection_id = 0;
    std::string host_id;
    crypto::Ed25519PublicKey controller_public_key{};
    Nonce32 candidate_nonce{};
    std::optional<base::SocketAddress> client_addr;
    Bytes cookie;  ///< empty in the first request
    DEBUG_FIELDS(ZqRv1FedRequest, connection_id, host_id, controller_public_key, candidate_nonce, client_addr,
                 cookie)
};
std::expected<Bytes, std::string> encode_zq_rv1_fed_request(const ZqRv1FedRequest& request);
std::expected<ZqRv1FedRequest, std::string> decode_zq_rv1_fed_request(ByteView datagram);

struct ZqRv1FedRequestV2 : ZqRv1FedRequest {
    Nonce32 request_nonce{};
    DEBUG_FIELDS(ZqRv1FedRequestV2, connection_id, host_id, controller_public_key, candidate_nonce,
                 request_nonce, client_addr, cookie)
};
std::expected<Bytes, std::string> encode_zq_rv1_fed_request_v2(const ZqRv1FedRequestV2& request);
std::expected<ZqRv1FedRequestV2, std::string> decode_zq_rv1_fed_request_v2(ByteView datagram);

/// Returns true for both versions.
bool is_fed_request(ByteView datagram);

/// The request from the relay in the controller's region to the host's home relay.
struct FedAttemptOpen {
    std::uint64_t connection_id = 0;
    std::string host_id;
    crypto::Ed25519PublicKey controller_public_key{};
    Nonce32 candidate_nonce{};
    std::string region;
    std::optional<base::SocketAddress> client_addr;
    DEBUG_FIELDS(FedAttemptOpen, connection_id, host_id, controller_public_key, candidate_nonce, region,
                 client_addr)
};
std::expected<Bytes, std::string> encode_fed_attempt_open_v1(const FedAttemptOpen& open);
std::expected<FedAttemptOpen, std::string> decode_fed_attempt_open_v1(ByteView message);

/// The home relay's answer.
struct FedHomeReply {
    Nonce32 challenge{};
    std::string home_region;
    base::SocketAddress home_relay_addr;
    bool tcp_required = true;
    DEBUG_FIELDS(FedHomeReply, challenge, home_region, home_relay_addr, tcp_required)
};
std::expected<Bytes, std::string> encode_fed_home_reply_v1(const FedHomeReply& reply);
std::optional<FedHomeReply> decode_fed_home_reply_v1(ByteView message);

/// The first frame on the controller's TCP connection.
struct ZqRv1FedAttach {
    std::uint64_t connection_id = 0;
    Nonce32 candidate_nonce{};
    /// The controller's signature of the candidate authorization for the home relay.
    crypto::Signature proof{};
    DEBUG_FIELDS(ZqRv1FedAttach, connection_id, candidate_nonce, proof)
};
Bytes encode_zq_rv1_fed_attach(const ZqRv1FedAttach& attach);
std::expected<ZqRv1FedAttach, std::string> decode_zq_rv1_fed_attach(ByteView payload);

}  // namespace quillomar::protocol
