#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/socket_address.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_reply.h"
#include "transport/connect_error.h"

/// Decisions between a relay's offer and the first message to the host.
namespace quillomar::client {

/// Returns the address for a direct connection to the host, or std::nullopt if only a relay can be used.
std::optional<base::SocketAddress> direct_candidate(const protocol::RelayOffer& offer, bool nat_is_symmetric);

/// Replaces the address of the offered TCP relay with that from the directory, or removes the offer if the
/// directory has none. Doesn't change the offer if `selected_pop` is nullptr.
void apply_directory_transport_caps(protocol::RelayOffer& offer, const protocol::PopEndpoint* selected_pop);

/// Returns the address at which the relay expects the messages of RelayAddressProof.
std::optional<base::SocketAddress> resolve_pop_relay_addr(const protocol::PopEndpoint& pop);

/// Returns the region for the signed request to a relay's TCP port.
std::expected<std::string, transport::ConnectError> selected_pop_region_for_tcp(
    const protocol::PopEndpoint* selected_pop);

/// Returns true if the user has disabled direct connections: QUILLOMAR_CONNECT_FORCE_RELAY is 1, on, yes or
/// true.
bool force_relay_enabled();

}  // namespace quillomar::client
