#include "pop/serve/handshake_turns.h"

#include <algorithm>

namespace quillomar::pop {
namespace {

constexpr Duration kRemembered = 30s;
constexpr Duration kStillWaits = 1s;  // waiting controllers repeat their ClientHello more often than this
constexpr std::size_t kMostTurns = 16;

}  // namespace

void HandshakeTurns::wait(const base::IpAddress& who, Instant now) {
    if (!had_turn(who, now)) newcomer_ = now;
}

void HandshakeTurns::take(const base::IpAddress& who, Instant now) {
    const base::IpAddress own = who.subscriber();
    std::erase_if(turns_, [&](const Turn& turn) { return turn.who == own || now - turn.when > kRemembered; });
    if (turns_.size() >= kMostTurns) turns_.erase(turns_.begin());
    turns_.push_back({own, now});
}

bool HandshakeTurns::gives_way(const base::IpAddress& who, Instant now) const {
    return now - newcomer_ < kStillWaits && had_turn(who, now);
}

bool HandshakeTurns::had_turn(const base::IpAddress& who, Instant now) const {
    return std::ranges::any_of(turns_, [&, own = who.subscriber()](const Turn& turn) {
        return turn.who == own && now - turn.when <= kRemembered;
    });
}

}  // namespace quillomar::pop
