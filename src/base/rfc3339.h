#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace quillomar::base {

/// A UTC time of the system clock.
using UtcTime = std::chrono::sys_time<std::chrono::microseconds>;

UtcTime utc_now();

/// Returns `2025-03-01T08:15:30+00:00`, with 3 or 6 digits for the fraction of the second, unless it is zero.
std::string to_rfc3339(UtcTime time);

/// Parses a date and time with "Z" or any offset. Ignores digits after the microseconds.
std::optional<UtcTime> parse_rfc3339(std::string_view text);

}  // namespace quillomar::base
