/*
 * Remembers the subscribers whose turn ended without success, and when an address without a recent
 * turn last asked for one. An address must wait only if it is remembered and such a newcomer asked
 * less than a second ago.
 */
#include "pop/server/handshake_queue.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

// Long enough that an attacker with many addresses gets few turns.
constexpr Duration kTurnLifetime = 600s;
constexpr Duration kMaxRetryInterval = 1s;  // waiting controllers repeat their ClientHello more often
constexpr std::size_t kMaxTurns = 256;

}  // namespace

void HandshakeQueue::request_turn(const base::IpAddress& address, Instant now) {
    if (!had_recent_turn(address, now)) last_newcomer_ = now;
}

void HandshakeQueue::end_turn(const base::IpAddress& address, Instant now) {
    const base::IpAddress own = address.subscriber();
    std::erase_if(turns_,
                  [&](const Turn& turn) { return turn.address == own || now - turn.time > kTurnLifetime; });
    // Old entries of the same address are erased before appending, so the front is the oldest. If
    // dropped, it counts as a newcomer again.
    if (turns_.size() >= kMaxTurns) turns_.erase(turns_.begin());
    turns_.push_back({own, now});
}

bool HandshakeQueue::end_with_success(const base::IpAddress& address) {
    std::erase_if(turns_, [own = address.subscriber()](const Turn& turn) { return turn.address == own; });
    return turns_.empty();
}

bool HandshakeQueue::must_wait(const base::IpAddress& address, Instant now) const {
    // If A's turn ended at 10 s and B asks at 20 s, A waits until 21 s, or longer if B repeats its
    // request.
    return now - last_newcomer_ < kMaxRetryInterval && had_recent_turn(address, now);
}

bool HandshakeQueue::had_recent_turn(const base::IpAddress& address, Instant now) const {
    return std::ranges::any_of(turns_, [&, own = address.subscriber()](const Turn& turn) {
        return turn.address == own && now - turn.time <= kTurnLifetime;
    });
}

}  // namespace quillomar::pop
