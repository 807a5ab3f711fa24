#include "pop/peer_log.h"

#include <utility>

namespace quillomar::pop {

PeerLog granted_log(1000);
PeerLog refused_log(200);

bool PeerLog::allows_line() {
    std::lock_guard lock(budget_lock_);
    budget_.refill(base::monotonic_now());
    if (budget_.tokens() == 0) {
        ++left_out_;
        return false;
    }
    budget_.take();
    if (const auto left_out = std::exchange(left_out_, 0)) {
        fmt::print(stderr, "{} more lines were left out\n", left_out);
    }
    return true;
}

}  // namespace quillomar::pop
