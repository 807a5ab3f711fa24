#include "host/session/replacement_attempts.h"

#include "base/rate_limits.h"

namespace quillomar::host {
namespace {

constexpr base::Backoff kBackoff{25ms, 1s};
constexpr Duration kAttemptLifetime = 60s;

}  // namespace

std::optional<Duration> ReplacementAttempts::required_delay(std::uint64_t connection_id,
                                                            const base::IpAddress& source, Instant now) {
    std::lock_guard lock(attempts_lock_);
    std::erase_if(attempts_, [&](const auto& entry) { return now - entry.second.last > kAttemptLifetime; });
    const auto found = attempts_.find({connection_id, source});
    if (found == attempts_.end() || found->second.not_before <= now) return std::nullopt;
    return found->second.not_before - now;
}

void ReplacementAttempts::failed(std::uint64_t connection_id, const base::IpAddress& source, Instant now) {
    std::lock_guard lock(attempts_lock_);
    Attempts& attempts = attempts_[{connection_id, source}];
    attempts.last = now;
    attempts.not_before = now + kBackoff.after(++attempts.failures);
}

void ReplacementAttempts::succeeded(std::uint64_t connection_id, const base::IpAddress& source) {
    std::lock_guard lock(attempts_lock_);
    attempts_.erase({connection_id, source});
}

}  // namespace quillomar::host
