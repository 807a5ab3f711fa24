/*
 * Decides whether a line may be printed, and keeps count of the refused ones until the budget
 * allows a line again.
 */
#include "base/rate_limited_log.h"

#include <utility>

namespace quillomar::base {

bool RateLimitedLog::allows_line(Instant now) {
    return lines_->change([&](Lines& lines) {
        lines.budget.refill(now);
        if (lines.budget.tokens() == 0) {
            ++lines.suppressed;
            return false;
        }
        lines.budget.take();
        // Comes before the caller's own line, and only if something was left out.
        if (const auto suppressed = std::exchange(lines.suppressed, 0)) {
            fmt::print(stderr, "[{}] {} more lines were suppressed\n", component_, suppressed);
        }
        return true;
    });
}

}  // namespace quillomar::base
