#pragma once

#include <chrono>
#include <cstdint>

namespace quillomar {

using namespace std::chrono_literals;

/// A time on the monotonic clock. State machines get it as an argument; they never read the clock.
using Instant = std::chrono::steady_clock::time_point;
using Duration = std::chrono::nanoseconds;

namespace base {

inline Instant monotonic_now() { return std::chrono::steady_clock::now(); }

/// Returns a non-negative duration in whole microseconds, for records and log messages.
constexpr std::uint64_t microseconds(Duration duration) { return static_cast<std::uint64_t>(duration / 1us); }

/// Returns the wall-clock time since the Unix epoch, or 0 if the clock is set to an earlier time.
std::uint64_t unix_time_ms();
std::uint64_t unix_time_us();

}  // namespace base
}  // namespace quillomar
