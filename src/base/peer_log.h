#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <memory>
#include <string_view>

#include "base/guarded.h"
#include "base/rate_limits.h"

namespace quillomar::base {

/// Log lines that peers cause, from any thread: so many in a second, and then how many were left out. A flood
/// of refused datagrams costs little more than a few.
class PeerLog {
 public:
    /// `who` logs: "daemon", "session".
    explicit PeerLog(std::string_view who, std::uint32_t lines_a_second = 10)
        : who_(who), lines_(std::make_unique<Guarded<Lines>>(Lines{{lines_a_second, Instant()}})) {}

    /// Counts a line. For who would rather not prepare one in vain; print it with fmt then.
    bool allows_line(Instant now = monotonic_now());
    template <typename... Args>
    void line(fmt::format_string<Args...> form, Args&&... args) {
        if (allows_line()) fmt::print(stderr, form, std::forward<Args>(args)...);
    }

 private:
    struct Lines {
        SecondBudget budget;
        std::uint64_t left_out = 0;
    };

    std::string_view who_;
    std::unique_ptr<Guarded<Lines>> lines_;  // stays where it is when the log moves
};

}  // namespace quillomar::base
