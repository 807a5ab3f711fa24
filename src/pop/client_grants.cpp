#include "pop/client_grants.h"

#include <algorithm>

namespace quillomar::pop {

void ClientGrants::record(std::uint64_t connection_id, const base::IpAddress& client, Instant now) {
    const Key key(connection_id, client);
    grants_.change([&](auto& grants) {
        if (grants.size() >= kMost && !grants.contains(key)) {
            std::erase_if(grants, [&](const auto& grant) { return now - grant.second > kLifetime; });
            if (grants.size() >= kMost) {
                grants.erase(
                    std::ranges::min_element(grants, {}, [](const auto& grant) { return grant.second; }));
            }
        }
        grants[key] = now;
    });
}

bool ClientGrants::has(std::uint64_t connection_id, const base::IpAddress& client, Instant now) const {
    return grants_.read([&](const auto& grants) {
        const auto found = grants.find(Key(connection_id, client));
        return found != grants.end() && now - found->second <= kLifetime;
    });
}

}  // namespace quillomar::pop
