#pragma once

#include <string>

#include "pop/window_counts.h"

namespace quillomar::pop {

/// So many events a second from each address, and so many for each key whoever asks.
class SourceKeyLimiter {
 public:
    SourceKeyLimiter(std::uint32_t per_source, std::uint32_t per_key)
        : per_source_(per_source), per_key_(per_key) {}

    bool allow(const base::IpAddress& source, const std::string& key, Instant now);
    /// What allow() would say, without counting.
    bool would_allow(const base::IpAddress& source, const std::string& key, Instant now) const;
    void forget_old(Instant now);

 private:
    static constexpr std::size_t kMostEntries = 100'000;

    std::uint32_t per_source_;
    std::uint32_t per_key_;
    WindowCounts<base::IpAddress> sources_;
    WindowCounts<std::string> keys_;
    Instant swept_;
};

}  // namespace quillomar::pop
