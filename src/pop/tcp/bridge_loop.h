#pragma once

#include <atomic>

#include "base/channel.h"
#include "pop/tcp/relay_session.h"

namespace quillomar::pop {

/// Joins hosts and controllers, and copies between them, on one thread for many.
class BridgeLoop {
 public:
    explicit BridgeLoop(const BridgeContext& context);

    /// From any thread.
    void join(PendingPair pair);
    /// How many it has to do with.
    std::size_t load() const { return load_; }

    void run(const std::stop_token& stop);

 private:
    using Sessions = std::unordered_map<std::uint64_t, RelaySession>;

    void begin(PendingPair pair, Instant now);
    void ready(const base::Poller::Ready& event, Instant now);
    /// Goes on with a pairing that has come to an end, one way or the other.
    void follow(std::uint64_t token, Pairing::State state, Instant now);
    Sessions::iterator end(Sessions::iterator session);
    void check_timers(Instant now);
    Duration time_to_check() const { return pairings_.empty() ? 1s : 20ms; }

    const BridgeContext context_;
    const std::shared_ptr<base::Waker> waker_ = std::make_shared<base::Waker>();
    base::Channel<PendingPair> arrivals_;  // no more than there are places for legs
    std::atomic<std::size_t> load_ = 0;

    base::Poller poller_;
    Bytes buffer_;  // what is just being copied
    std::uint64_t next_token_ = 2;
    std::unordered_map<std::uint64_t, Pairing> pairings_;
    Sessions sessions_;
    Instant checked_ = base::monotonic_now();
    Instant sessions_checked_ = checked_;
};

}  // namespace quillomar::pop
