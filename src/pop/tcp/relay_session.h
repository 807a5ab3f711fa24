#pragma once

#include "pop/tcp/pairing.h"
#include "pop/tcp/session_accounting.h"

namespace quillomar::pop {

/// Copies data between a host and a controller until one of them closes its connection. The other one still
/// receives all remaining data.
class RelaySession {
 public:
    /// The connections must be registered with the poller already, under `token` and `token` + 1.
    RelaySession(JoinedLegs legs, std::uint64_t token, const BridgeContext& context, base::Poller& poller,
                 std::span<std::uint8_t> buffer);
    ~RelaySession();
    RelaySession(const RelaySession&) = delete;
    RelaySession& operator=(const RelaySession&) = delete;

    void ready(Side side, const base::Poller::Ready& event, Instant now);
    /// Call it about once per second.
    void check_timers(Instant now);
    bool over() const { return over_; }

 private:
    LegStream& leg(Side side) { return side == Side::Host ? legs_.host : legs_.client; }
    void copy(Side from, Instant now);
    void close_leg(Side side, std::string_view reason, Instant now);
    void drain_and_close(Side side, const base::Poller::Ready& event, Instant now);
    void watch();

    JoinedLegs legs_;
    const std::uint64_t token_;
    base::Poller& poller_;
    const std::span<std::uint8_t> buffer_;  // buffer of the loop
    SessionAccounting accounting_;

    std::optional<Side> closed_first_;    ///< side that has closed its connection first
    std::optional<Instant> notified_at_;  ///< time at which the other side was notified
    bool over_ = false;
};

}  // namespace quillomar::pop
