#pragma once

#include "pop/tcp/pairing.h"
#include "pop/tcp/session_account.h"

namespace quillomar::pop {

/// Copies between a host and a controller until one of them leaves. The other one still gets what came
/// before.
class RelaySession {
 public:
    /// Takes the two over as they are, with their tokens in the poller.
    RelaySession(JoinedLegs legs, std::uint64_t token, const BridgeContext& context, base::Poller& poller,
                 std::span<std::uint8_t> buffer);
    ~RelaySession();
    RelaySession(const RelaySession&) = delete;
    RelaySession& operator=(const RelaySession&) = delete;

    void ready(Side side, const base::Poller::Ready& event, Instant now);
    /// Called about once a second.
    void check_timers(Instant now);
    bool over() const { return over_; }

 private:
    LegStream& leg(Side side) { return side == Side::Host ? legs_.host : legs_.client; }
    void copy(Side from, Instant now);
    void leave(Side side, std::string_view reason, Instant now);
    void see_off(Side side, const base::Poller::Ready& event, Instant now);
    void watch();

    JoinedLegs legs_;
    const std::uint64_t token_;
    base::Poller& poller_;
    const std::span<std::uint8_t> buffer_;  // the loop's
    SessionAccount account_;

    std::optional<Side> left_;     ///< who has gone first
    std::optional<Instant> told_;  ///< when the other one has been told so
    bool over_ = false;
};

}  // namespace quillomar::pop
