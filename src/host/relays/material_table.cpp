#include "host/relays/material_table.h"

#include "canonical/trust_snapshot_v4.h"

namespace quillomar::host {
namespace {

constexpr std::uint64_t kLeastLifeMs = 15'000;
constexpr Duration kBetweenPushes = 10s;
constexpr Duration kAfterRefusal = 15s;
constexpr Duration kBetweenTurnedAway = 20s;  // the next full round of registrations has started by then

}  // namespace

HeldMaterial::HeldMaterial(protocol::AdmissionMaterial material)
    : content(std::move(material)),
      digest(protocol::admission_material_record(content)),
      expires_at_ms(canonical::snapshot_expires_at_ms(content.snapshot).value_or(0)) {}

bool HeldMaterial::is_fresh(std::uint64_t now_ms) const { return expires_at_ms > now_ms + kLeastLifeMs; }

void MaterialTable::set(Material material) {
    table_.change([&](Table& table) { std::swap(table.newest, material); });
}

crypto::Hash MaterialTable::acknowledged_digest(const std::string& region, std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) {
        const Material& newest = table.newest;
        const bool counts = newest && newest->is_fresh(now_ms) && table.has(region, newest->digest);
        return counts ? newest->digest : crypto::Hash{};
    });
}

void MaterialTable::turned_away(const std::string& region, Instant now) {
    table_.change([&](Table& table) {
        Relay& relay = table.relays[region];
        if (relay.turned_away && now - *relay.turned_away < kBetweenTurnedAway) return;
        relay.turned_away = now;
        relay.reregister = true;
        relay.registered = false;
        relay.last_push.reset();  // the relay has lost the material, too
    });
}

void MaterialTable::let_in(const std::string& region) {
    table_.change([&](Table& table) { table.relays[region].turned_away.reset(); });
}

bool MaterialTable::take_reregistration(const std::string& region) {
    return table_.change([&](Table& table) {
        const auto relay = table.relays.find(region);
        return relay != table.relays.end() && std::exchange(relay->second.reregister, false) && table.newest;
    });
}

void MaterialTable::forget_acknowledged(const std::string& region, const crypto::Hash& digest) {
    table_.change([&](Table& table) {
        if (table.has(region, digest)) table.relays[region].acknowledged.reset();
    });
}

void MaterialTable::registered(const std::string& region) {
    table_.change([&](Table& table) { table.relays[region].registered = true; });
}

MaterialTable::Material MaterialTable::pushable(const std::string& region, Instant now,
                                                std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) { return table.pushable(region, now, now_ms); });
}

MaterialTable::Material MaterialTable::begin_push(const std::string& region, Instant now,
                                                  std::uint64_t now_ms) {
    return table_.change([&](Table& table) {
        Material material = table.pushable(region, now, now_ms);
        if (material) table.relays[region].last_push = now;
        return material;
    });
}

MaterialTable::Material MaterialTable::choose_push(const std::string& region, const Material& announced,
                                                   std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) -> Material {
        for (const Material& choice : {table.newest, announced}) {
            if (choice && !table.has(region, choice->digest) && choice->is_fresh(now_ms)) return choice;
        }
        return nullptr;
    });
}

MaterialTable::Acknowledged MaterialTable::acknowledge(const std::string& region,
                                                       const protocol::AdmissionMaterialAck& ack,
                                                       Instant now) {
    return table_.change([&](Table& table) {
        if (!table.newest || table.newest->digest != ack.material_digest) return Acknowledged::Unknown;
        Relay& relay = table.relays[region];
        if (!ack.cached) {
            const bool again = relay.refused_until && now < *relay.refused_until;
            relay.refused_until = now + kAfterRefusal;
            return again ? Acknowledged::RefusedAgain : Acknowledged::Refused;
        }
        relay.refused_until.reset();
        if (relay.acknowledged == ack.material_digest) return Acknowledged::Again;
        relay.acknowledged = ack.material_digest;
        relay.reregister = true;
        return Acknowledged::New;
    });
}

void MaterialTable::count_stale(const std::string& region) {
    table_.change([&](Table& table) { ++table.relays[region].stale_fetches; });
}

std::uint64_t MaterialTable::stale_fetches(const std::string& region) const {
    return table_.read([&](const Table& table) {
        const Relay* relay = table.find(region);
        return relay ? relay->stale_fetches : 0;
    });
}

MaterialTable::Material MaterialTable::Table::pushable(const std::string& region, Instant now,
                                                       std::uint64_t now_ms) const {
    if (!newest || !newest->is_fresh(now_ms) || has(region, newest->digest)) return nullptr;
    const Relay* relay = find(region);
    if (!relay || !relay->registered) return nullptr;
    const bool refused = relay->refused_until && now < *relay->refused_until;
    const bool just_tried = relay->last_push && now - *relay->last_push < kBetweenPushes;
    return refused || just_tried ? nullptr : newest;
}

const MaterialTable::Relay* MaterialTable::Table::find(const std::string& region) const {
    const auto relay = relays.find(region);
    return relay == relays.end() ? nullptr : &relay->second;
}

bool MaterialTable::Table::has(const std::string& region, const crypto::Hash& digest) const {
    const Relay* relay = find(region);
    return relay && relay->acknowledged == digest;
}

}  // namespace quillomar::host
