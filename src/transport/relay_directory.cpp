#include "transport/relay_directory.h"

#include <algorithm>
#include <iterator>

namespace quillomar::transport {
namespace {

struct Relay {
    const char* region;
    const char* host_name;
    const char* ipv4;
    const char* public_key;
};
constexpr Relay kRelays[] = {
#include RELAY_ENTRIES
};

constexpr std::string_view kServicePort = ":21230";  // for UDP and for the relay over TCP
constexpr std::string_view kProbePort = ":21231";

protocol::PopEndpoint endpoint_of(const Relay& relay) {
    const auto at = [](std::string host, std::string_view port) { return host.append(port); };
    return {.region = relay.region,
            .udp_addr = at(relay.host_name, kServicePort),
            .udp_addr_literal = at(relay.ipv4, kServicePort),
            .capabilities = {"tcp_relay", "udp_relay", "udp_punch", "registration_v5"},
            .tcp_addr = at(relay.host_name, kProbePort),
            .secondary_addr_literal = at(relay.ipv4, kServicePort),
            .extra_addr = std::nullopt,
            .ed25519_pubkey = relay.public_key,
            .enabled = true,
            .level_a = 2,
            .level_b = 2};
}

}  // namespace

protocol::PopDirectoryPayload builtin_directory() {
    protocol::PopDirectoryPayload directory{.issued_at = "2026-05-23T12:00:00Z",
                                            .expires_at = "2099-01-01T00:00:00Z",
                                            .entries = {},
                                            .revision = 1,
                                            .format_number = 1};
    std::transform(std::begin(kRelays), std::end(kRelays), std::back_inserter(directory.entries),
                   endpoint_of);
    return directory;
}

std::optional<protocol::PopEndpoint> builtin_relay_at(const base::SocketAddress& address) {
    for (protocol::PopEndpoint& relay : builtin_directory().entries) {
        if (base::SocketAddress::parse(relay.udp_addr_literal) == address) return std::move(relay);
    }
    return std::nullopt;
}

std::vector<protocol::PopEndpoint> enabled_pops(const protocol::PopDirectoryPayload& directory) {
    std::vector<protocol::PopEndpoint> enabled;
    std::copy_if(directory.entries.begin(), directory.entries.end(), std::back_inserter(enabled),
                 [](const protocol::PopEndpoint& entry) { return entry.enabled; });
    return enabled;
}

}  // namespace quillomar::transport
