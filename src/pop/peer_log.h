#pragma once

#include <fmt/format.h>

#include <cstdio>
#include <mutex>

#include "base/rate_limits.h"

namespace quillomar::pop {

/// Log lines that peers cause, from any thread: so many in a second, and then how many were left out. A flood
/// of refused datagrams costs little more than a few.
class PeerLog {
 public:
    explicit PeerLog(std::uint32_t lines_a_second) : budget_(lines_a_second, Instant()) {}

    /// Counts a line. For who would rather not prepare one in vain; print it with fmt then.
    bool allows_line();
    template <typename... Args>
    void line(fmt::format_string<Args...> form, Args&&... args) {
        if (allows_line()) fmt::print(stderr, form, std::forward<Args>(args)...);
    }

 private:
    std::mutex budget_lock_;
    base::SecondBudget budget_;
    std::uint64_t left_out_ = 0;
};

/// What was granted: only whoever proved something causes these.
extern PeerLog granted_log;
/// What was refused: anybody can cause these.
extern PeerLog refused_log;

}  // namespace quillomar::pop
