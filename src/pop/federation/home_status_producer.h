#pragma once

#include <map>
#include <mutex>
#include <unordered_map>

#include "base/clock.h"
#include "protocol/relay/home_status.h"

namespace quillomar::pop {

/// Reports the hosts of this relay to the other regions.
///
/// Each tunnel has its own reader, which goes through the changes in order and signs each record when it is
/// sent. A slow tunnel doesn't delay the others, and a new one starts with all hosts. Thread-safe.
class HomeStatusProducer {
 public:
    static constexpr std::uint32_t kTtlSeconds = 300;

    /// `epoch` must be higher than at all previous starts.
    HomeStatusProducer(std::string region, const crypto::Secret32& signing_seed, std::uint64_t epoch)
        : region_(std::move(region)), signing_seed_(signing_seed), epoch_(epoch) {}

    /// Reports that the host is registered here and can be reached from other regions.
    void update(const std::string& host_id, std::uint64_t connection_id, std::uint64_t generation);
    /// Reports that the host has left. New tunnels receive this, too, as long as an older record may still be
    /// valid.
    void withdraw(const std::string& host_id, std::uint64_t connection_id, std::uint64_t generation,
                  Instant now);
    /// Returns the generation with which a host was reported.
    std::optional<std::uint64_t> generation_of(std::uint64_t connection_id) const;

    /// A tunnel's position in the list of changes.
    class Reader {
     public:
        explicit Reader(Instant now) : started_at_(now) {}

     private:
        friend class HomeStatusProducer;
        std::uint64_t position_ = 0;
        Instant started_at_;
    };
    /// Returns the next signed record, or std::nullopt if the tunnel has received all of them. Starts over
    /// twice per lifetime of a record.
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
    std::map<std::uint64_t, std::uint64_t> changes_;  ///< last change of each host, by number
    std::uint64_t last_change_ = 0;
    std::uint64_t last_seq_ = 0;
};

}  // namespace quillomar::pop
