#pragma once

#include <expected>
#include <optional>
#include <string>

#include "base/socket_address.h"
#include "protocol/relay/pop_directory.h"
#include "protocol/relay/rendezvous_reply.h"
#include "transport/connect_error.h"

/// The small decisions between a relay's offer and the first frame to the host.
namespace quillomar::client {

/// Where to try the host itself before a relay is used.
std::optional<base::SocketAddress> direct_candidate(const protocol::RelayOffer& offer, bool nat_is_symmetric);

/// Keeps the offered TCP relay only if the directory's entry of the selected relay has one too; its address
/// is the directory's. Without an entry the offer stays as it is.
void apply_directory_transport_caps(protocol::RelayOffer& offer, const protocol::PopEndpoint* selected_pop);

/// Where the relay takes the cookie that opens the way for the host's datagrams.
std::optional<base::SocketAddress> resolve_pop_relay_addr(const protocol::PopEndpoint& pop);

/// The region that a signed TCP attach names.
std::expected<std::string, transport::ConnectError> selected_pop_region_for_tcp(
    const protocol::PopEndpoint* selected_pop);

/// Whether the user wants no direct connection: QUILLOMAR_CONNECT_FORCE_RELAY is 1, on, yes or true.
bool force_relay_enabled();

}  // namespace quillomar::client
