#pragma once

#include "client/connect/fed_expectations.h"
#include "client/connect/relay_talk.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::client {

struct RendezvousQuestion {
    std::string host_id;
    std::string client_id;
    std::uint16_t udp_port = 0;
    /// Asked for once the relay has answered: until then nobody waits for it.
    std::function<protocol::ClientNatType()> nat = [] { return protocol::ClientNatType::Unknown; };
    crypto::Ed25519PublicKey controller{};
    bool rv2 = false;
    FedExpectations::Key pin_key;  ///< under rv=2
};

/// How to reach the host.
struct RendezvousDecision {
    protocol::RelayOffer offer;
    std::optional<protocol::FederatedReply> federated;  ///< the host lives in another region: only by TCP
};

/// Asks the selected relay, and believes only what it has signed.
std::expected<RendezvousDecision, transport::ConnectError> request_peer(
    RelayTalk& talk, const protocol::PopEndpoint* selected_pop, const RendezvousQuestion& question);

}  // namespace quillomar::client
