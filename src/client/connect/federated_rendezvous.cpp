#include "client/connect/federated_rendezvous.h"

#include "protocol/relay/federation_request.h"

namespace quillomar::client {
namespace {

using protocol::Nonce32;
using transport::ConnectError;
using transport::connect_error::Rendezvous;

/// Relays keep the state of an attempt for 3 seconds. If the request is repeated earlier, they start another
/// attempt.
constexpr RelayClient::Answer kReply{"federated reply", "federated reply", 3500ms};
constexpr int kMaxChallenges = 3;

std::expected<Bytes, ConnectError> encode(const FederatedRendezvousParams& params,
                                          const Nonce32& candidate_nonce, const Bytes& cookie) {
    protocol::ZqRv1FedRequestV2 request;
    request.connection_id = params.connection_id;
    request.host_id = params.host_id;
    request.controller_public_key = params.controller;
    request.candidate_nonce = candidate_nonce;
    request.cookie = cookie;
    if (params.binding) {
        request.request_nonce = params.binding->client_request_nonce;
        auto encoded = protocol::encode_zq_rv1_fed_request_v2(request);
        if (!encoded) return fail(Rendezvous{"encode ZQ-RV1-FED-REQUEST-v2: " + encoded.error()});
        return *std::move(encoded);
    }
    auto encoded = protocol::encode_zq_rv1_fed_request(request);
    if (!encoded) return fail(Rendezvous{"encode ZQ-RV1-FED-REQUEST: " + encoded.error()});
    return *std::move(encoded);
}

}  // namespace

std::expected<protocol::FederatedReply, ConnectError> federated_rendezvous_exchange(
    RelayClient& relay_client, const FederatedRendezvousParams& params) {
    Nonce32 candidate_nonce;
    crypto::fill_random(candidate_nonce);
    Bytes cookie;
    for (int challenges = 0;;) {
        TRY(const Bytes request, encode(params, candidate_nonce, cookie));
        const protocol::SignedLineCheck check{params.pop_key, base::unix_time_us(), params.binding};
        const auto verify = [&](ByteView datagram) -> Outcome<ConnectError> {
            if (protocol::parse_fed_cookie_reply(datagram, check)) return {};
            const auto reply = protocol::parse_fed_reply(datagram, check);
            return reply ? Outcome<ConnectError>() : fail(Rendezvous{reply.error()});
        };
        TRY(const Bytes datagram, relay_client.ask(request, kReply, verify));
        if (const auto challenge = protocol::parse_fed_cookie_reply(datagram, check)) {
            if (challenge->connection_id != params.connection_id)
                return fail(Rendezvous{"ZQ-RV1 FED-COOKIE cid mismatch"});
            if (++challenges == kMaxChallenges)
                return fail(Rendezvous{"federated rendezvous: cookie-challenge retry exhausted"});
            cookie = to_bytes(challenge->cookie);
            continue;
        }
        if (params.binding && challenges == 0) {
            return fail(
                Rendezvous{"ZQ-RV1 FED-REPLY received before the return-routability cookie (out of phase)"});
        }
        auto reply = protocol::parse_fed_reply(datagram, check);
        if (!reply) return fail(Rendezvous{reply.error()});
        if (reply->connection_id != params.connection_id)
            return fail(Rendezvous{"ZQ-RV1 FED-REPLY cid mismatch"});
        if (reply->candidate_nonce != candidate_nonce)
            return fail(Rendezvous{"ZQ-RV1 FED-REPLY candidate_nonce does not match this request"});
        if (!reply->tcp_required)
            return fail(Rendezvous{"ZQ-RV1 FED-REPLY missing tcp_required for a federated attempt"});
        return *std::move(reply);
    }
}

}  // namespace quillomar::client
