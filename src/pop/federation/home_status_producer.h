#pragma once

#include <map>
#include <mutex>
#include <unordered_map>

#include "base/clock.h"
#include "protocol/relay/home_status.h"

namespace quillomar::pop {

/// What this relay tells the other regions about its hosts.
///
/// Each tunnel has a reader of its own, which goes through the changes in their order and signs them as it
/// sends them: a slow tunnel holds up nobody, and a new one begins with all hosts. Any thread may use it.
class HomeStatusProducer {
 public:
    static constexpr std::uint32_t kTtl = 300;  ///< seconds

    /// The epoch is higher than at any start before.
    HomeStatusProducer(std::string region, const crypto::Secret32& signing_seed, std::uint64_t epoch)
        : region_(std::move(region)), signing_seed_(signing_seed), epoch_(epoch) {}

    /// The host is registered here and may be reached from other regions.
    void update(const std::string& host_id, std::uint64_t connection_id, std::uint64_t generation);
    /// The host has left. For as long as an older word about it may count, new tunnels hear that too.
    void withdraw(const std::string& host_id, std::uint64_t connection_id, std::uint64_t generation,
                  Instant now);
    /// The generation under which a host is announced.
    std::optional<std::uint64_t> generation_of(std::uint64_t connection_id) const;

    /// Where a tunnel is in the list of changes.
    class Reader {
     public:
        explicit Reader(Instant now) : begun_(now) {}

     private:
        friend class HomeStatusProducer;
        std::uint64_t position_ = 0;
        Instant begun_;
    };
    /// The next signed record; nothing when the tunnel knows all. Twice in the life of a record it begins
    /// anew.
    std::optional<protocol::HomeStatusRecord> next(Reader& reader, Instant now, std::uint64_t now_s);

 private:
    struct Host {
        std::string host_id;
        std::uint64_t generation = 0;
        std::uint64_t change = 0;
        std::optional<Instant> withdrawn;
    };

    void change(const std::string& host_id, std::uint64_t connection_id, std::uint64_t generation,
                std::optional<Instant> withdrawn);

    const std::string region_;
    const crypto::Secret32 signing_seed_;
    const std::uint64_t epoch_;

    mutable std::mutex hosts_lock_;
    std::unordered_map<std::uint64_t, Host> hosts_;   ///< by connection id
    std::map<std::uint64_t, std::uint64_t> changes_;  ///< the newest of each host, by number
    std::uint64_t last_change_ = 0;
    std::uint64_t last_seq_ = 0;
};

}  // namespace quillomar::pop
