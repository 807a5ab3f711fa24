#include "pop/tcp/bridge_loop.h"

namespace quillomar::pop {
namespace {

// also the maximum amount of data that a session buffers for a slow peer
constexpr std::size_t kBuffer = 64 * 1024;
constexpr std::uint64_t kWakerToken = 0;
constexpr Duration kSessionCheckInterval = 1s;

}  // namespace

BridgeLoop::BridgeLoop(const BridgeContext& context) : context_(context), buffer_(kBuffer) {
    arrivals_.set_waker(waker_);
    poller_.watch(waker_->fd(), kWakerToken, true, false);
}

void BridgeLoop::join(PendingPair pair) {
    ++load_;
    arrivals_.send(std::move(pair));
}

void BridgeLoop::run(const std::stop_token& stop) {
    const std::stop_callback wake(stop, [this] { waker_->wake(); });
    while (!stop.stop_requested()) {
        const auto events = poller_.wait(last_check_ + time_to_check());
        const Instant now = base::monotonic_now();
        for (const base::Poller::Ready& event : events) ready(event, now);
        if (now - last_check_ >= time_to_check()) check_timers(now);
    }
}

void BridgeLoop::begin(PendingPair pair, Instant now) {
    const std::uint64_t token = std::exchange(next_token_, next_token_ + 2);
    Pairing& pairing =
        pairings_.try_emplace(token, std::move(pair), token, context_, poller_, buffer_, now).first->second;
    follow(token, pairing.check_timers(now), now);
}

void BridgeLoop::ready(const base::Poller::Ready& event, Instant now) {
    if (event.token == kWakerToken) {
        waker_->clear();
        while (auto pair = arrivals_.try_recv()) begin(*std::move(pair), now);
        return;
    }
    const Side side = event.token % 2 == 0 ? Side::Host : Side::Client;
    const std::uint64_t token = event.token - event.token % 2;
    if (const auto session = sessions_.find(token); session != sessions_.end()) {
        session->second.ready(side, event, now);
        if (session->second.over()) end(session);
    } else if (const auto pairing = pairings_.find(token); pairing != pairings_.end()) {
        follow(token, pairing->second.ready(side, event, now), now);
    }
}

void BridgeLoop::follow(std::uint64_t token, Pairing::State state, Instant now) {
    if (state == Pairing::State::InProgress) return;
    auto pairing = pairings_.extract(token);
    if (state == Pairing::State::Accepted) {
        sessions_.try_emplace(token, pairing.mapped().take_accepted(), token, context_, poller_, buffer_);
        return ready({token, true, false}, now);  // the host may have sent more data already
    }
    const std::uint64_t connection_id = pairing.mapped().connection_id();
    auto untried = pairing.mapped().take_untried();
    pairing = {};
    --load_;
    if (auto next = context_.pending.requeue(connection_id, std::move(untried))) join(*std::move(next));
}

BridgeLoop::Sessions::iterator BridgeLoop::end(Sessions::iterator session) {
    --load_;
    return sessions_.erase(session);
}

void BridgeLoop::check_timers(Instant now) {
    last_check_ = now;
    for (auto next = pairings_.begin(); next != pairings_.end();) {
        const auto pairing = next++;  // follow() may remove the pairing
        follow(pairing->first, pairing->second.check_timers(now), now);
    }

    if (now - last_session_check_ < kSessionCheckInterval) return;
    last_session_check_ = now;
    for (auto session = sessions_.begin(); session != sessions_.end();) {
        session->second.check_timers(now);
        session = session->second.over() ? end(session) : std::next(session);
    }
}

}  // namespace quillomar::pop
