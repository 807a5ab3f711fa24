#pragma once

#include <array>

#include "base/clock.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Limits the number of requests per second for each subscriber and each registered host. Peers are
/// distinguished only by a hash, which keeps the cost constant during floods and rarely affects an innocent
/// peer.
class ControlShares {
 public:
    static constexpr std::uint16_t kPerUnknownSender = 200;
    static constexpr std::uint16_t kPerHost = 20;
    /// higher, because many hosts may share an address, or be forged
    static constexpr std::uint16_t kPerHostAddress = 1000;

    bool take_for_unknown(const base::IpAddress& source, Instant now) {
        return take(shares_, KeyedHash()(source.subscriber()), kPerUnknownSender, now);
    }
    bool take_for_host(std::uint64_t connection_id, const base::IpAddress& source, Instant now) {
        return take(shares_, KeyedHash()(connection_id), kPerHost, now) &&
               take(shares_of_all_hosts_, KeyedHash()(source.subscriber()), kPerHostAddress, now);
    }

 private:
    using Shares = std::array<std::uint16_t, 65536>;

    bool take(Shares& shares, std::size_t hash, std::uint16_t max_share, Instant now) {
        if (now - window_start_ >= 1s) {
            shares_.fill(0);
            shares_of_all_hosts_.fill(0);
            window_start_ = now;
        }
        std::uint16_t& taken = shares[hash % shares.size()];
        if (taken >= max_share) return false;
        ++taken;
        return true;
    }

    Shares shares_{};
    Shares shares_of_all_hosts_{};  // by subscriber
    Instant window_start_;
};

}  // namespace quillomar::pop
