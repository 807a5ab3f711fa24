#pragma once

#include <string_view>

#include "pop/window_counts.h"

namespace quillomar::pop {

/// So many events a second from each address, and so many of them for one key. Nobody uses up what others
/// have.
class SourceKeyLimiter {
 public:
    SourceKeyLimiter(std::uint32_t per_source, std::uint32_t per_key)
        : per_source_(per_source), per_key_(per_key) {}

    bool allow(const base::IpAddress& source, std::string_view key, Instant now);
    /// What allow() would say, without counting.
    bool would_allow(const base::IpAddress& source, std::string_view key, Instant now) const;
    void forget_old(Instant now);

 private:
    static constexpr std::size_t kMostEntries = 100'000;

    std::uint32_t per_source_;
    std::uint32_t per_key_;
    WindowCounts<base::IpAddress> sources_;
    WindowCounts<std::uint64_t> keys_;  // by a hash of the address and the key, which may be long
    Instant swept_;
};

}  // namespace quillomar::pop
