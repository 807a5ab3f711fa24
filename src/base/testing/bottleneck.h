#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/clock.h"

namespace quillomar::testing {

/// Simulates the slowest link of a network path, in one direction: a limited bandwidth with a queue in front
/// of it. Datagrams are lost if the queue is full.
class Bottleneck {
 public:
    Bottleneck(std::uint64_t bytes_per_second, Duration longest_queue)
        : bytes_per_second_(bytes_per_second), longest_queue_(longest_queue) {}

    /// Returns the time at which a datagram that arrives now leaves the link, or std::nullopt if it is lost.
    std::optional<Instant> pass(std::size_t bytes, Instant now) {
        if (queue(now) > longest_queue_) return std::nullopt;
        free_at_ = std::max(free_at_, now) + Duration(bytes * 1'000'000'000 / bytes_per_second_);
        return free_at_;
    }
    /// Returns how long a datagram that arrives now must wait.
    Duration queue(Instant now) const { return std::max(free_at_ - now, Duration::zero()); }

    /// Changes the bandwidth. Doesn't affect datagrams that are in the queue already.
    void set_bandwidth(std::uint64_t bytes_per_second) { bytes_per_second_ = bytes_per_second; }

 private:
    std::uint64_t bytes_per_second_;
    Duration longest_queue_;
    Instant free_at_{};
};

}  // namespace quillomar::testing
