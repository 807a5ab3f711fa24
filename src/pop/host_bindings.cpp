#include "pop/host_bindings.h"

namespace quillomar::pop {

void HostBindings::Table::bind(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key,
                               std::shared_ptr<const AttachRegime> regime) {
    const auto [entry, added] = hosts.try_emplace(connection_id);
    HostBinding& binding = entry->second;
    if (added) binding.authorization_serial = ++authorizations;
    binding.generation = ++generations;
    binding.host_key = host_key;
    binding.regime = std::move(regime);
}

void HostBindings::bind(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key,
                        AttachRegime regime) {
    auto shared = std::make_shared<const AttachRegime>(std::move(regime));
    table_.change([&](Table& table) { table.bind(connection_id, host_key, std::move(shared)); });
}

bool HostBindings::bind_rendezvous_only(std::uint64_t connection_id,
                                        const crypto::Ed25519PublicKey& host_key) {
    static const auto regime = std::make_shared<const AttachRegime>(RendezvousOnly{});
    return table_.change([&](Table& table) {
        if (table.hosts.contains(connection_id)) return false;
        table.bind(connection_id, host_key, regime);
        return true;
    });
}

void HostBindings::remove(std::uint64_t connection_id) {
    table_.change([&](Table& table) { table.hosts.erase(connection_id); });
}

std::optional<HostBinding> HostBindings::find(std::uint64_t connection_id) const {
    return table_.read([&](const Table& table) -> std::optional<HostBinding> {
        const auto found = table.hosts.find(connection_id);
        return found == table.hosts.end() ? std::nullopt : std::optional(found->second);
    });
}

bool HostBindings::published(std::uint64_t connection_id) const {
    const auto binding = find(connection_id);
    return binding && binding->published();
}

}  // namespace quillomar::pop
