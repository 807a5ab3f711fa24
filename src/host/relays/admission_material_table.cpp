#include "host/relays/admission_material_table.h"

#include "canonical/trust_snapshot_v4.h"

namespace quillomar::host {
namespace {

constexpr std::uint64_t kMinLifeMs = 15'000;
constexpr Duration kPushInterval = 10s;
constexpr Duration kRetryAfterRefusal = 15s;
constexpr Duration kRoutineInterval = 60s;
constexpr Duration kRejectionInterval = 20s;  // the next full round of registrations has started by then

}  // namespace

AdmissionDocuments::AdmissionDocuments(protocol::AdmissionMaterial material)
    : content(std::move(material)),
      digest(protocol::admission_material_record(content)),
      expires_at_ms(canonical::snapshot_expires_at_ms(content.snapshot).value_or(0)) {}

bool AdmissionDocuments::is_fresh(std::uint64_t now_ms) const { return expires_at_ms > now_ms + kMinLifeMs; }

void AdmissionMaterialTable::set(Material material) {
    table_.change([&](Table& table) { std::swap(table.newest, material); });
}

crypto::Hash AdmissionMaterialTable::acknowledged_digest(const std::string& region,
                                                         std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) {
        const Material& newest = table.newest;
        const bool is_valid = newest && newest->is_fresh(now_ms) && table.has(region, newest->digest);
        return is_valid ? newest->digest : crypto::Hash{};
    });
}

void AdmissionMaterialTable::on_connection_rejected(const std::string& region, Instant now) {
    table_.change([&](Table& table) {
        Relay& relay = table.relays[region];
        if (relay.rejected_at && now - *relay.rejected_at < kRejectionInterval) return;
        relay.rejected_at = now;
        relay.reregister = true;
        relay.registered = false;
        relay.last_push.reset();  // the relay has lost the material, too
        relay.accepted_at.reset();
    });
}

void AdmissionMaterialTable::on_connection_accepted(const std::string& region) {
    table_.change([&](Table& table) { table.relays[region].rejected_at.reset(); });
}

bool AdmissionMaterialTable::take_reregistration(const std::string& region) {
    return table_.change([&](Table& table) {
        const auto relay = table.relays.find(region);
        return relay != table.relays.end() && std::exchange(relay->second.reregister, false) && table.newest;
    });
}

void AdmissionMaterialTable::forget_acknowledged(const std::string& region, const crypto::Hash& digest) {
    table_.change([&](Table& table) {
        if (!table.has(region, digest)) return;
        table.relays[region].acknowledged.reset();
        table.relays[region].accepted_at.reset();
    });
}

void AdmissionMaterialTable::registered(const std::string& region) {
    table_.change([&](Table& table) { table.relays[region].registered = true; });
}

AdmissionMaterialTable::Material AdmissionMaterialTable::material_to_push(const std::string& region,
                                                                          Instant now,
                                                                          std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) { return table.material_to_push(region, now, now_ms); });
}

AdmissionMaterialTable::Material AdmissionMaterialTable::begin_push(const std::string& region, Instant now,
                                                                    std::uint64_t now_ms) {
    return table_.change([&](Table& table) {
        Material material = table.material_to_push(region, now, now_ms);
        if (material) table.relays[region].last_push = now;
        return material;
    });
}

AdmissionMaterialTable::Material AdmissionMaterialTable::choose_push(const std::string& region,
                                                                     const Material& announced,
                                                                     std::uint64_t now_ms) const {
    return table_.read([&](const Table& table) -> Material {
        for (const Material& choice : {table.newest, announced}) {
            if (choice && !table.has(region, choice->digest) && choice->is_fresh(now_ms)) return choice;
        }
        return nullptr;
    });
}

AdmissionMaterialTable::Acknowledged AdmissionMaterialTable::acknowledge(
    const std::string& region, const protocol::AdmissionMaterialAck& ack, Instant now) {
    return table_.change([&](Table& table) {
        if (!table.newest || table.newest->digest != ack.material_digest) return Acknowledged::Unknown;
        Relay& relay = table.relays[region];
        if (!ack.cached) {
            const bool again = relay.refused_until && now < *relay.refused_until;
            relay.refused_until = now + kRetryAfterRefusal;
            return again ? Acknowledged::RefusedAgain : Acknowledged::Refused;
        }
        relay.refused_until.reset();
        if (relay.acknowledged == ack.material_digest) return Acknowledged::Again;
        relay.acknowledged = ack.material_digest;
        relay.accepted_at = now;
        relay.reregister = true;
        return Acknowledged::New;
    });
}

bool AdmissionMaterialTable::is_next_push_routine(const std::string& region, Instant now) const {
    return table_.read([&](const Table& table) {
        const Relay* relay = table.find(region);
        return relay && relay->accepted_at && now - *relay->accepted_at < kRoutineInterval;
    });
}

void AdmissionMaterialTable::count_stale(const std::string& region) {
    table_.change([&](Table& table) { ++table.relays[region].stale_fetches; });
}

std::uint64_t AdmissionMaterialTable::stale_fetches(const std::string& region) const {
    return table_.read([&](const Table& table) {
        const Relay* relay = table.find(region);
        return relay ? relay->stale_fetches : 0;
    });
}

AdmissionMaterialTable::Material AdmissionMaterialTable::Table::material_to_push(const std::string& region,
                                                                                 Instant now,
                                                                                 std::uint64_t now_ms) const {
    if (!newest || !newest->is_fresh(now_ms) || has(region, newest->digest)) return nullptr;
    const Relay* relay = find(region);
    if (!relay || !relay->registered) return nullptr;
    const bool refused = relay->refused_until && now < *relay->refused_until;
    const bool just_tried = relay->last_push && now - *relay->last_push < kPushInterval;
    return refused || just_tried ? nullptr : newest;
}

const AdmissionMaterialTable::Relay* AdmissionMaterialTable::Table::find(const std::string& region) const {
    const auto relay = relays.find(region);
    return relay == relays.end() ? nullptr : &relay->second;
}

bool AdmissionMaterialTable::Table::has(const std::string& region, const crypto::Hash& digest) const {
    const Relay* relay = find(region);
    return relay && relay->acknowledged == digest;
}

}  // namespace quillomar::host
