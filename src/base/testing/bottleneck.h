#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace quillomar::testing {

/// The slowest piece of a road in one direction: it carries so many bytes a second, and before it waits a
/// queue. What finds the queue full is lost.
class Bottleneck {
 public:
    Bottleneck(std::uint64_t bytes_per_second, Duration longest_queue)
        : bytes_per_second_(bytes_per_second), longest_queue_(longest_queue) {}

    /// When a datagram that comes now has passed; nothing when it is lost.
    std::optional<Instant> pass(std::size_t bytes, Instant now) {
        if (queue(now) > longest_queue_) return std::nullopt;
        free_at_ = std::max(free_at_, now) + Duration(bytes * 1'000'000'000 / bytes_per_second_);
        return free_at_;
    }
    /// How long one that comes now has to wait.
    Duration queue(Instant now) const { return std::max(free_at_ - now, Duration::zero()); }

    /// What waits already goes on as before.
    void carry(std::uint64_t bytes_per_second) { bytes_per_second_ = bytes_per_second; }

 private:
    std::uint64_t bytes_per_second_;
    Duration longest_queue_;
    Instant free_at_{};
};

}  // namespace quillomar::testing
