#include "pop/tcp/pending_legs.h"

#include <algorithm>

#include "pop/request_logs.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {

using protocol::cid_text;

// Removed connections are destroyed after the lock is released, because closing them may take some time.

std::optional<PendingPair> PendingLegs::add_host(std::uint64_t connection_id, HostLeg host) {
    std::optional<HostLeg> replaced;
    auto pair = table_.change([&](Table& table) {
        const auto entry = table.try_emplace(connection_id).first;
        replaced = std::exchange(entry->second.host, std::move(host));
        return take_if_paired(table, entry);
    });
    // A host without controllers opens a new connection every few seconds.
    if (!pair && !replaced)
        granted_log.line("tcp relay attach pending cid={} role=host\n", cid_text(connection_id));
    return pair;
}

std::optional<PendingPair> PendingLegs::add_client(std::uint64_t connection_id, ClientCandidate client) {
    const base::IpAddress source = client.source;
    std::size_t queued = 0;
    std::expected<std::optional<ClientCandidate>, PendingAttach::Refusal> evicted;
    auto pair = table_.change([&](Table& table) {
        const auto entry = table.try_emplace(connection_id).first;
        evicted = entry->second.enqueue_client_candidate(std::move(client));
        queued = entry->second.candidates.size();
        return take_if_paired(table, entry);
    });
    const std::string cid = cid_text(connection_id);
    if (!evicted) {
        refused_log.line("tcp relay attach rejected cid={}: {} source_ip={}\n", cid,
                         evicted.error() == PendingAttach::Refusal::PerSource
                             ? "per-source client candidate limit"
                             : "client candidate queue full, protecting incumbents",
                         source.text());
    } else if (*evicted) {
        refused_log.line("tcp relay attach evicted pending client candidate cid={} source_ip={} nonce={}\n",
                         cid, (*evicted)->source.text(), (*evicted)->attach_nonce);
    }
    if (!pair) granted_log.line("tcp relay attach pending cid={} role=client candidates={}\n", cid, queued);
    return pair;
}

std::optional<PendingPair> PendingLegs::requeue(std::uint64_t connection_id,
                                                std::deque<ClientCandidate> clients) {
    if (clients.empty()) return std::nullopt;
    std::vector<std::expected<std::optional<ClientCandidate>, PendingAttach::Refusal>> outcomes;
    auto pair = table_.change([&](Table& table) {
        const auto entry = table.try_emplace(connection_id).first;
        for (ClientCandidate& client : clients) {
            outcomes.push_back(entry->second.enqueue_client_candidate(std::move(client)));
        }
        return take_if_paired(table, entry);
    });
    const std::string cid = cid_text(connection_id);
    for (const auto& evicted : outcomes) {
        if (!evicted) {
            refused_log.line("tcp relay cid={} dropped requeued client candidate: {}\n", cid,
                             evicted.error() == PendingAttach::Refusal::PerSource
                                 ? "per-source limit"
                                 : "candidate queue full, protecting incumbents");
        } else if (*evicted) {
            refused_log.line("tcp relay cid={} evicted requeued client candidate source_ip={} nonce={}\n",
                             cid, (*evicted)->source.text(), (*evicted)->attach_nonce);
        }
    }
    granted_log.line(
        "tcp relay cid={} requeued client candidates={}\n", cid,
        std::ranges::count_if(outcomes, [](const auto& outcome) { return outcome.has_value(); }));
    return pair;
}

std::optional<PendingPair> PendingLegs::take_if_paired(Table& table, Table::iterator entry) {
    if (!entry->second.paired()) return std::nullopt;
    auto pair = entry->second.take_pending_pair(entry->first);
    table.erase(entry);
    granted_log.line("tcp relay paired cid={} client_candidates={}\n", cid_text(pair.connection_id),
                     pair.candidates.size());
    return pair;
}

std::optional<std::uint64_t> PendingLegs::waiting_host(std::uint64_t connection_id) const {
    return table_.read([&](const Table& table) -> std::optional<std::uint64_t> {
        const auto entry = table.find(connection_id);
        if (entry == table.end() || !entry->second.host) return std::nullopt;
        return entry->second.host->attach_nonce;
    });
}

std::optional<HostLeg> PendingLegs::take_host(std::uint64_t connection_id, std::uint64_t attach_nonce) {
    return table_.change([&](Table& table) -> std::optional<HostLeg> {
        const auto entry = table.find(connection_id);
        if (entry == table.end() || !entry->second.host || entry->second.host->attach_nonce != attach_nonce)
            return std::nullopt;
        auto host = std::exchange(entry->second.host, std::nullopt);
        if (entry->second.empty()) table.erase(entry);
        return host;
    });
}

bool PendingLegs::drop_oldest(const base::IpAddress& subscriber, bool in_rendezvous_stage) {
    const auto dropped = table_.change([&](Table& table) -> std::optional<AttachedLeg> {
        const AttachedLeg* oldest = nullptr;
        auto entry_of_oldest = table.end();
        for (auto entry = table.begin(); entry != table.end(); ++entry) {
            entry->second.for_each_leg([&](const AttachedLeg& leg) {
                if (leg.vouched_for || (in_rendezvous_stage && !leg.in_rendezvous_stage)) return;
                if (oldest && leg.arrived >= oldest->arrived) return;
                if (leg.source.subscriber() != subscriber) return;
                oldest = &leg;
                entry_of_oldest = entry;
            });
        }
        if (!oldest) return std::nullopt;
        AttachedLeg leg = entry_of_oldest->second.take_leg(*oldest);
        if (entry_of_oldest->second.empty()) table.erase(entry_of_oldest);
        return leg;
    });
    return dropped.has_value();
}

void PendingLegs::purge(std::uint64_t connection_id) {
    const auto purged = table_.change([&](Table& table) { return table.extract(connection_id); });
}

void PendingLegs::expire(Instant now) {
    std::vector<AttachedLeg> expired;
    table_.change([&](Table& table) {
        for (auto entry = table.begin(); entry != table.end();) {
            entry->second.expire(now, expired);
            entry = entry->second.empty() ? table.erase(entry) : std::next(entry);
        }
    });
}

}  // namespace quillomar::pop
