#include "host/passwords/auth_throttle.h"

#include <limits>
#include <utility>

namespace quillomar::host {
namespace {

constexpr std::uint32_t kPeerThreshold = 5;
constexpr Duration kPeerLockOut = 5min;
constexpr std::uint32_t kGlobalThreshold = 20;
constexpr Duration kGlobalLockOut = 15min;
/// If there are more peers, only those that are locked out are remembered. With a few guesses per hour, an
/// attacker needs weeks to get there.
constexpr std::size_t kMaxPeers = 1024;

}  // namespace

AuthOutcome AuthThrottle::evaluate(const base::IpAddress& address, Instant now,
                                   const std::function<bool()>& is_right) {
    std::lock_guard lock(guesses_lock_);
    const base::IpAddress peer = address.subscriber();
    auto known = by_peer_.find(peer);
    const Guesses before = known == by_peer_.end() ? Guesses() : known->second;
    for (const Guesses* guesses : {&std::as_const(all_), &before}) {
        if (!guesses->is_locked(now)) continue;
        const auto remaining = static_cast<std::uint64_t>((*guesses->locked_until - now) / 1ms);
        return auth_outcome::LockedOut{before.failures, remaining};
    }
    if (is_right()) {
        by_peer_.erase(peer);
        return auth_outcome::Accepted{};
    }
    all_.count_failure(now, kGlobalThreshold, kGlobalLockOut);
    if (by_peer_.size() >= kMaxPeers)
        std::erase_if(by_peer_, [&](const auto& entry) { return !entry.second.is_locked(now); });
    Guesses& guesses = by_peer_[peer];
    guesses.count_failure(now, kPeerThreshold, kPeerLockOut);
    return auth_outcome::Denied{guesses.failures};
}

void AuthThrottle::Guesses::count_failure(Instant now, std::uint32_t threshold, Duration lock_out) {
    const bool lock_out_is_over = locked_until.has_value();
    if (lock_out_is_over) *this = {};
    if (failures < std::numeric_limits<std::uint32_t>::max()) ++failures;
    if (failures >= threshold) locked_until = now + lock_out;
}

}  // namespace quillomar::host
