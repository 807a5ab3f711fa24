#include "host/link/stranger_log.h"

#include <fmt/format.h>

#include <utility>

namespace quillomar::host {

bool StrangerLog::allows_line(Instant now) {
    budget_.refill(now);
    if (budget_.tokens() == 0) {
        ++left_out_;
        return false;
    }
    budget_.take();
    if (const auto left_out = std::exchange(left_out_, 0)) {
        fmt::print(stderr, "[{}] {} more refused datagrams were not logged\n", who_, left_out);
    }
    return true;
}

}  // namespace quillomar::host
