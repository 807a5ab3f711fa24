#include "client/connect/nat_probe.h"

#include <algorithm>
#include <array>

#include "base/name_lookup.h"
#include "protocol/frame.h"
#include "protocol/relay/stun_binding.h"

namespace quillomar::client {
namespace {

using protocol::ClientNatType;
using protocol::StunTransaction;

constexpr Duration kPatience = 500ms;

struct Probe {
    base::SocketAddress target;
    StunTransaction transaction;
    std::optional<std::uint16_t> mapped_port = {};
};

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

ClientNatType detect_client_nat_type(const base::UdpSocket& socket,
                                     const base::SocketAddress& rendezvous_address,
                                     const protocol::PopEndpoint* selected_pop) {
    if (!selected_pop) return ClientNatType::Unknown;
    const auto second = resolve_for(socket, selected_pop->tcp_addr);
    if (!second || *second == rendezvous_address) return ClientNatType::Unknown;
    std::array probes = {
        Probe{rendezvous_address, {'Z', 'Q', 'N', 'A', 'T', 'P', 'R', 'O', 'B', 'E', '0', '1'}},
        Probe{*second, {'Z', 'Q', 'N', 'A', 'T', 'P', 'R', 'O', 'B', 'E', '0', '2'}}};
    for (const Probe& probe : probes) {
        if (!socket.send_to(protocol::build_stun_binding_request(probe.transaction), probe.target))
            return ClientNatType::Unknown;
    }
    Bytes buffer(protocol::Frame::kMaxLen);
    const Instant deadline = base::monotonic_now() + kPatience;
    while (!probes[0].mapped_port || !probes[1].mapped_port) {
        const auto received = socket.receive_from(buffer, deadline);
        if (!received) return ClientNatType::Unknown;
        const auto response = protocol::parse_stun_binding_response(ByteView(buffer).first(received->size));
        for (Probe& probe : probes) {
            if (response && response->transaction == probe.transaction && received->source == probe.target)
                probe.mapped_port = response->mapped.port;
        }
    }
    return probes[0].mapped_port == probes[1].mapped_port ? ClientNatType::Cone : ClientNatType::Symmetric;
}

}  // namespace quillomar::client
