#pragma once

#include <atomic>

#include "base/channel.h"
#include "pop/tcp/relay_session.h"

namespace quillomar::pop {

/// Joins hosts and controllers and copies their data. One thread handles many sessions.
class BridgeLoop {
 public:
    explicit BridgeLoop(const BridgeContext& context);

    /// Thread-safe.
    void join(PendingPair pair);
    /// Returns the number of pairings and sessions. Thread-safe.
    std::size_t load() const { return load_; }

    void run(const std::stop_token& stop);

 private:
    using Sessions = std::unordered_map<std::uint64_t, RelaySession>;

    void begin(PendingPair pair, Instant now);
    void ready(const base::Poller::Ready& event, Instant now);
    /// Handles a pairing that has succeeded or failed.
    void follow(std::uint64_t token, Pairing::State state, Instant now);
    Sessions::iterator end(Sessions::iterator session);
    void check_timers(Instant now);
    Duration time_to_check() const { return pairings_.empty() ? 1s : 20ms; }

    const BridgeContext context_;
    const std::shared_ptr<base::Waker> waker_ = std::make_shared<base::Waker>();
    base::Channel<PendingPair> arrivals_;  // as many as there can be connections
    std::atomic<std::size_t> load_ = 0;

    base::Poller poller_;
    Bytes buffer_;  // for the data that is being copied
    std::uint64_t next_token_ = 2;
    std::unordered_map<std::uint64_t, Pairing> pairings_;
    Sessions sessions_;
    Instant last_check_ = base::monotonic_now();
    Instant last_session_check_ = last_check_;
};

}  // namespace quillomar::pop
