#pragma once

#include <unordered_map>

#include "base/guarded.h"
#include "pop/keyed_hash.h"
#include "pop/tcp/pending_attach.h"

namespace quillomar::pop {

/// The connections that wait for their other side. Thread-safe.
class PendingLegs {
 public:
    /// Both functions return a pair if the other side is waiting already. A new connection of a host replaces
    /// the previous one.
    std::optional<PendingPair> add_host(std::uint64_t connection_id, HostLeg host);
    std::optional<PendingPair> add_client(std::uint64_t connection_id, ClientCandidate client);
    /// Adds the controllers that weren't tried before the host's connection ended.
    std::optional<PendingPair> requeue(std::uint64_t connection_id, std::deque<ClientCandidate> clients);

    std::optional<std::uint64_t> waiting_host(std::uint64_t connection_id) const;
    std::optional<HostLeg> take_host(std::uint64_t connection_id, std::uint64_t attach_nonce);

    /// Closes this subscriber's oldest connection, among those that aren't vouched for. Returns false if
    /// there is none.
    bool drop_oldest(const base::IpAddress& subscriber, bool in_rendezvous_stage);
    void purge(std::uint64_t connection_id);
    /// Closes connections that have waited for 60 seconds.
    void expire(Instant now);

 private:
    using Table = std::unordered_map<std::uint64_t, PendingAttach, KeyedHash>;

    static std::optional<PendingPair> take_if_paired(Table& table, Table::iterator entry);

    base::Guarded<Table> table_;
};

}  // namespace quillomar::pop
