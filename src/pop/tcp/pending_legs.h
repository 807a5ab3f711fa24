#pragma once

#include <unordered_map>

#include "base/guarded.h"
#include "pop/keyed_hash.h"
#include "pop/tcp/pending_attach.h"

namespace quillomar::pop {

/// The legs that wait for their other side. Any thread may call any operation.
class PendingLegs {
 public:
    /// These give the pair when the other side waits already. A host's new leg replaces the one before it.
    std::optional<PendingPair> add_host(std::uint64_t connection_id, HostLeg host);
    std::optional<PendingPair> add_client(std::uint64_t connection_id, ClientCandidate client);
    /// Controllers whose turn never came, because the host's leg ended before.
    std::optional<PendingPair> requeue(std::uint64_t connection_id, std::deque<ClientCandidate> clients);

    std::optional<std::uint64_t> waiting_host(std::uint64_t connection_id) const;
    std::optional<HostLeg> take_host(std::uint64_t connection_id, std::uint64_t attach_nonce);

    /// Closes the leg of this subscriber that has waited longest of those that nobody vouches for; false when
    /// it has none.
    bool drop_oldest(const base::IpAddress& subscriber, bool in_rendezvous_stage);
    void purge(std::uint64_t connection_id);
    /// Closes what has waited for 60 seconds.
    void expire(Instant now);

 private:
    using Table = std::unordered_map<std::uint64_t, PendingAttach, KeyedHash>;

    static std::optional<PendingPair> take_if_paired(Table& table, Table::iterator entry);

    base::Guarded<Table> table_;
};

}  // namespace quillomar::pop
