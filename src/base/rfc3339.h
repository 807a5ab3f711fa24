#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace quillomar::base {

/// A moment on the wall clock, in UTC.
using UtcTime = std::chrono::sys_time<std::chrono::microseconds>;

UtcTime utc_now();

/// `2025-03-01T08:15:30+00:00`, with 3 or 6 digits of the second's fraction when it isn't zero.
std::string to_rfc3339(UtcTime time);

/// Reads a date-time with "Z" or any offset. Digits past the microsecond are dropped.
std::optional<UtcTime> parse_rfc3339(std::string_view text);

}  // namespace quillomar::base
