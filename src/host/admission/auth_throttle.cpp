/*
 * Decides on a submitted secret by keeping two failure counts, one for the subscriber and one for
 * everybody. evaluate() looks at both locks before it calls is_right(), so a right secret is
 * refused during a lockout as well. A failure raises both counts, while a success clears the
 * subscriber's count alone.
 */
#include "host/admission/auth_throttle.h"

#include <limits>
#include <utility>

namespace quillomar::host {
namespace {

constexpr std::uint32_t kPeerThreshold = 5;
constexpr std::uint64_t kPeerLockOutMs = 300'000;
constexpr std::uint32_t kGlobalThreshold = 20;
constexpr std::uint64_t kGlobalLockOutMs = 900'000;

}  // namespace

AuthOutcome AuthThrottle::evaluate(const base::IpAddress& address, std::uint64_t now_ms,
                                   const std::function<bool()>& is_right) {
    const base::IpAddress peer = address.subscriber();
    auto known = by_peer_.find(peer);
    const Guesses before = known == by_peer_.end() ? Guesses() : known->second;
    // The shared lock comes first, so its remaining time is reported if both are in force. The
    // failures reported are the peer's own either way.
    for (const Guesses* guesses : {&std::as_const(all_), &before}) {
        if (guesses->is_locked(now_ms))
            return auth_outcome::LockedOut{before.failures, guesses->locked_until_ms - now_ms};
    }
    if (is_right()) {
        by_peer_.erase(peer);
        return auth_outcome::Accepted{};
    }
    all_.count_failure(now_ms, kGlobalThreshold, kGlobalLockOutMs);
    Guesses& guesses = by_peer_[peer];
    guesses.count_failure(now_ms, kPeerThreshold, kPeerLockOutMs);
    return auth_outcome::Denied{guesses.failures};
}

void AuthThrottle::Guesses::count_failure(std::uint64_t now_ms, std::uint32_t threshold,
                                          std::uint64_t lock_out_ms) {
    // evaluate() gets here only when neither lock is in force, so an end time that is set has
    // passed, and counting restarts at 1.
    bool lock_out_is_over = locked_until_ms != 0;
    if (lock_out_is_over) *this = {};
    if (failures < std::numeric_limits<std::uint32_t>::max()) ++failures;
    if (failures >= threshold) locked_until_ms = now_ms + lock_out_ms;
}

}  // namespace quillomar::host
