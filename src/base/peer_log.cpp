/*
 * Grants lines from a budget that is refilled at most once a second, and counts the refused ones.
 */
#include "base/peer_log.h"

#include <utility>

namespace quillomar::base {

bool PeerLog::allows_line(Instant now) {
    return lines_->change([&](Lines& lines) {
        lines.budget.refill(now);
        if (lines.budget.tokens() == 0) {
            ++lines.left_out;
            return false;
        }
        lines.budget.take();
        // Resets the count, so that each gap is reported once.
        if (const auto left_out = std::exchange(lines.left_out, 0)) {
            fmt::print(stderr, "[{}] {} more lines were suppressed\n", who_, left_out);
        }
        return true;
    });
}

}  // namespace quillomar::base
