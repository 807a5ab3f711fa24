#include "host/session/replacement_attempts.h"

#include <algorithm>

namespace quillomar::host {
namespace {

constexpr Duration kFirstWait = 25ms;
constexpr Duration kLongestWait = 1s;
constexpr Duration kForgotten = 60s;

}  // namespace

ReplacementAttempts& ReplacementAttempts::of_process() {
    static ReplacementAttempts attempts;
    return attempts;
}

std::optional<Duration> ReplacementAttempts::throttled(std::uint64_t connection_id,
                                                       const base::IpAddress& source, Instant now) {
    std::lock_guard lock(attempts_lock_);
    std::erase_if(attempts_, [&](const auto& entry) { return now - entry.second.last > kForgotten; });
    const auto found = attempts_.find({connection_id, source});
    if (found == attempts_.end() || found->second.not_before <= now) return std::nullopt;
    return found->second.not_before - now;
}

void ReplacementAttempts::failed(std::uint64_t connection_id, const base::IpAddress& source, Instant now) {
    std::lock_guard lock(attempts_lock_);
    Attempts& attempts = attempts_[{connection_id, source}];
    // From the seventh failure on it is the longest wait anyway.
    const Duration wait = kFirstWait * (1U << std::min(attempts.failures, 6U));
    ++attempts.failures;
    attempts.last = now;
    attempts.not_before = now + std::min(wait, kLongestWait);
}

void ReplacementAttempts::succeeded(std::uint64_t connection_id, const base::IpAddress& source) {
    std::lock_guard lock(attempts_lock_);
    attempts_.erase({connection_id, source});
}

}  // namespace quillomar::host
