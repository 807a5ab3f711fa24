#include "host/relays/pop_entry.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/strings.h"
#include "protocol/relay/relay_fields.h"
#include "transport/relay_directory.h"

namespace quillomar::host {

bool PopEntry::can(std::string_view capability) const {
    return std::find(capabilities.begin(), capabilities.end(), capability) != capabilities.end();
}

std::string PopEntry::lower_case_name() const { return base::lower_case(name); }

std::vector<PopEntry> pop_endpoints_from_directory(const protocol::PopDirectoryPayload& directory) {
    std::vector<PopEntry> pops;
    for (const protocol::PopEndpoint& relay : transport::enabled_pops(directory)) {
        const auto relay_addr = base::SocketAddress::parse(relay.udp_addr_literal);
        if (!relay_addr) {
            fmt::print(stderr, "register {} skipped: bad relay addr {}\n", relay.region,
                       relay.udp_addr_literal);
            continue;
        }
        pops.push_back({relay.region, relay.udp_addr, *relay_addr,
                        base::SocketAddress::parse(relay.secondary_addr_literal.value_or("")),
                        relay.capabilities, relay.ed25519_pubkey_bytes()});
    }
    return pops;
}

std::vector<PopEntry> filter_pops_by_region(const std::vector<PopEntry>& pops, std::string_view region) {
    std::vector<PopEntry> found;
    std::copy_if(pops.begin(), pops.end(), std::back_inserter(found),
                 [&](const PopEntry& pop) { return pop.name == region; });
    return found;
}

std::string_view check_message_time(std::uint64_t timestamp_us, std::uint64_t now_us) {
    if (now_us > timestamp_us && now_us - timestamp_us > protocol::kMessageLifetimeUs)
        return "stale timestamp";
    if (timestamp_us > now_us && timestamp_us - now_us > protocol::kMessageLifetimeUs)
        return "future timestamp";
    return "";
}

}  // namespace quillomar::host
