#pragma once

#include "client/connect/federated_hosts.h"
#include "client/connect/relay_client.h"
#include "protocol/relay/federated_reply.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::client {

struct RendezvousParams {
    std::string host_id;
    std::string client_id;
    std::uint16_t udp_port = 0;
    /// Called only after the relay has answered, because determining the type may take some time.
    std::function<protocol::ClientNatType()> nat = [] { return protocol::ClientNatType::Unknown; };
    crypto::Ed25519PublicKey controller{};
    bool rv2 = false;
    FederatedHosts::Key pin_key;  ///< only used with rv=2
};

/// The result of a rendezvous: how the host can be reached.
struct RendezvousDecision {
    protocol::RelayOffer offer;
    /// set if the host is in another region, which can be reached only over TCP
    std::optional<protocol::FederatedReply> federated;
};

/// Requests the host's addresses from the selected relay. Accepts only answers that the relay has signed.
std::expected<RendezvousDecision, transport::ConnectError> request_peer(
    RelayClient& relay_client, const protocol::PopEndpoint* selected_pop, const RendezvousParams& params);

}  // namespace quillomar::client
