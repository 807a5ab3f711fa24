#pragma once

#include "client/connect/relay_client.h"
#include "protocol/relay/federated_reply.h"

namespace quillomar::client {

struct FederatedRendezvousParams {
    crypto::Ed25519PublicKey pop_key{};
    std::uint64_t connection_id = 0;
    std::string host_id;
    crypto::Ed25519PublicKey controller{};
    std::optional<protocol::RendezvousV2Binding> binding;  ///< only with rv=2
};

/// Asks the relay to prepare a connection through the relay in the host's region. The relay may first require
/// proof that the controller receives at its address. With rv=2, it must.
std::expected<protocol::FederatedReply, transport::ConnectError> federated_rendezvous_exchange(
    RelayClient& relay_client, const FederatedRendezvousParams& params);

}  // namespace quillomar::client
