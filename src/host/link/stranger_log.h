#pragma once

#include <string_view>

#include "base/rate_limits.h"

namespace quillomar::host {

/// Log lines that strangers can cause, by forging a controller's address for instance: ten in a second, and
/// then how many were left out. Belongs to one thread.
class StrangerLog {
 public:
    /// `who` logs: "daemon", "session".
    explicit StrangerLog(std::string_view who) : who_(who) {}

    bool allows_line(Instant now);

 private:
    std::string_view who_;
    base::SecondBudget budget_{10, Instant()};
    std::uint64_t left_out_ = 0;
};

}  // namespace quillomar::host
