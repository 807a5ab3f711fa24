#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <memory>
#include <string_view>

#include "base/guarded.h"
#include "base/rate_limits.h"

namespace quillomar::base {

/// Log for messages that peers can cause. Limits the number of lines per second and counts the omitted ones,
/// so that a flood of rejected datagrams costs little. Thread-safe.
class RateLimitedLog {
 public:
    /// `component` is the component that logs, such as "daemon" or "session".
    explicit RateLimitedLog(std::string_view component, std::uint32_t lines_per_second = 10)
        : component_(component),
          lines_(std::make_unique<Guarded<Lines>>(Lines{{lines_per_second, Instant()}})) {}

    /// Returns true if a line may be printed, and counts it. For callers that want to prepare the line only
    /// if necessary; they print it with fmt::print().
    bool allows_line(Instant now = monotonic_now());
    template <typename... Args>
    void line(fmt::format_string<Args...> form, Args&&... args) {
        if (allows_line()) fmt::print(stderr, form, std::forward<Args>(args)...);
    }

 private:
    struct Lines {
        SecondBudget budget;
        std::uint64_t suppressed = 0;
    };

    std::string_view component_;
    std::unique_ptr<Guarded<Lines>> lines_;  // on the heap, so that the log can be moved
};

}  // namespace quillomar::base
