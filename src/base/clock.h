#pragma once

#include <chrono>
#include <cstdint>

namespace quillomar {

using namespace std::chrono_literals;

/// A point on the monotonic clock. State machines are handed it, they never ask for it.
using Instant = std::chrono::steady_clock::time_point;
using Duration = std::chrono::nanoseconds;

namespace base {

inline Instant monotonic_now() { return std::chrono::steady_clock::now(); }

/// A duration that isn't negative, in whole microseconds, as records and log lines have it.
constexpr std::uint64_t microseconds(Duration duration) { return static_cast<std::uint64_t>(duration / 1us); }

/// The wall clock since the Unix epoch; 0 when it is set before the epoch.
std::uint64_t unix_time_ms();
std::uint64_t unix_time_us();

}  // namespace base
}  // namespace quillomar
