#pragma once

#include "client/connect/relay_talk.h"
#include "protocol/relay/federated_reply.h"

namespace quillomar::client {

struct FederatedQuestion {
    crypto::Ed25519PublicKey pop_key{};
    std::uint64_t connection_id = 0;
    std::string host_id;
    crypto::Ed25519PublicKey controller{};
    std::optional<protocol::RendezvousV2Binding> binding;  ///< under rv=2
};

/// Lets the relay agree with the one of the host's region on this attempt. It may first want to see, with a
/// cookie, that the controller receives at its address; under rv=2 it must.
std::expected<protocol::FederatedReply, transport::ConnectError> federated_rendezvous_exchange(
    RelayTalk& talk, const FederatedQuestion& question);

}  // namespace quillomar::client
