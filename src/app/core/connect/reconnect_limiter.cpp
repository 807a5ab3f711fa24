#include "app/core/connect/reconnect_limiter.h"

namespace quillomar::app {

constexpr std::size_t kMaxStarts = 3;
constexpr std::chrono::minutes kWindow{5};

bool ReconnectLimiter::allow_reconnect_start(const QString& target, Time now) {
    std::vector<Time>& starts = starts_[target];
    std::erase_if(starts, [now](Time start) { return now - start >= kWindow; });
    if (starts.size() >= kMaxStarts) return false;
    starts.push_back(now);
    return true;
}

}  // namespace quillomar::app
