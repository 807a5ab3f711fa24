#include "client/connect/transport_decision.h"

#include <algorithm>

#include "base/environment.h"
#include "base/strings.h"

namespace quillomar::client {

using base::SocketAddress;
using protocol::PopEndpoint;
using protocol::RelayOffer;

std::optional<SocketAddress> direct_candidate(const RelayOffer& offer, bool nat_is_symmetric) {
    if (nat_is_symmetric || offer.force_relay || !offer.host_addr) return std::nullopt;
    const bool behind_same_address = offer.client_addr && offer.client_addr->ip == offer.host_addr->ip;
    return behind_same_address && offer.lan_addr ? offer.lan_addr : offer.host_addr;
}

void apply_directory_transport_caps(RelayOffer& offer, const PopEndpoint* selected_pop) {
    if (selected_pop == nullptr) return;
    const auto& capabilities = selected_pop->capabilities;
    const bool listed =
        std::find(capabilities.begin(), capabilities.end(), "tcp_relay") != capabilities.end();
    const auto& address = selected_pop->secondary_addr_literal;
    if (listed && address && !offer.tcp_relay) return;
    offer.relay_tcp_addr = listed && address ? SocketAddress::parse(*address) : std::nullopt;
    offer.tcp_relay = offer.relay_tcp_addr.has_value();
}

std::optional<SocketAddress> resolve_pop_relay_addr(const PopEndpoint& pop) {
    return SocketAddress::parse(pop.udp_addr_literal);
}

std::expected<std::string, transport::ConnectError> selected_pop_region_for_tcp(
    const PopEndpoint* selected_pop) {
    if (selected_pop != nullptr) return selected_pop->region;
    return fail(transport::connect_error::Protocol{"tcp relay selected without POP region"});
}

bool force_relay_enabled() {
    return base::equals_any_ignoring_case(base::environment("QUILLOMAR_CONNECT_FORCE_RELAY").value_or(""),
                                          {"1", "on", "yes", "true"});
}

}  // namespace quillomar::client
