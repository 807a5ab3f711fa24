#include "client/connect/nat_probe.h"

#include <algorithm>

#include "base/name_lookup.h"

namespace quillomar::client {
namespace {

using protocol::ClientNatType;

constexpr Duration kTimeout = 500ms;

}  // namespace

std::expected<base::SocketAddress, std::string> resolve_for(const base::UdpSocket& socket,
                                                            const std::string& endpoint) {
    const auto found = base::look_up(endpoint);
    if (!found) return fail("bad rendezvous addr: " + found.error().message());
    const auto local = socket.local_address();
    const auto reachable = std::ranges::find_if(
        *found, [&](const auto& address) { return !local || address.ip.is_v4() == local->ip.is_v4(); });
    if (reachable != found->end()) return *reachable;
    return fail("no address of the local socket's family resolved for " + endpoint);
}

NatProbe::NatProbe(const base::UdpSocket& socket, const base::SocketAddress& rendezvous_address,
                   const protocol::PopEndpoint* selected_pop)
    : deadline_(base::monotonic_now() + kTimeout) {
    if (!selected_pop) return;
    const auto second = resolve_for(socket, selected_pop->tcp_addr);
    if (!second || *second == rendezvous_address) return;
    ports_ = {{rendezvous_address, {'Z', 'Q', 'N', 'A', 'T', 'P', 'R', 'O', 'B', 'E', '0', '1'}},
              {*second, {'Z', 'Q', 'N', 'A', 'T', 'P', 'R', 'O', 'B', 'E', '0', '2'}}};
    const auto is_asked = [&](const Port& port) {
        return socket.send_to(protocol::build_stun_binding_request(port.transaction), port.address)
            .has_value();
    };
    if (!std::ranges::all_of(ports_, is_asked)) ports_.clear();
}

bool NatProbe::handle_answer(ByteView datagram, const base::SocketAddress& source) {
    const auto response = protocol::parse_stun_binding_response(datagram);
    if (!response) return false;
    const auto port = std::ranges::find_if(ports_, [&](const Port& asked) {
        return asked.address == source && asked.transaction == response->transaction;
    });
    if (port == ports_.end()) return false;
    port->reported_port = response->mapped.port;
    return true;
}

ClientNatType NatProbe::result(const RelayClient& relay_client) const {
    const auto complete = [&] {
        return std::ranges::all_of(ports_, [](const Port& port) { return port.reported_port.has_value(); });
    };
    relay_client.dispatch_until(deadline_, complete);
    if (ports_.empty() || !complete()) return ClientNatType::Unknown;
    return ports_[0].reported_port == ports_[1].reported_port ? ClientNatType::Cone
                                                              : ClientNatType::Symmetric;
}

}  // namespace quillomar::client
