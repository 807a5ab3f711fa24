#pragma once

#include "base/clock.h"
#include "protocol/relay/registration_status.h"

namespace quillomar::host {

/// The state of a version 5 registration with one relay. The host first sends a probe and receives a cookie.
/// It then sends the registration itself, bound to that cookie.
class RegistrationExchange {
 public:
    enum class Step { Wait, Probe, Bound };

    /// Returns what to send in this round. If the last message hasn't been answered within 3 seconds, also
    /// increases silent_rounds().
    Step next(Instant now);
    const std::optional<protocol::RegistrationCookie>& cookie() const { return cookie_; }
    void sent(const protocol::RegistrationV5& registration, Instant now);

    /// Returns true if `nonce` belongs to the last registration and that hasn't been answered yet.
    bool awaits(std::uint64_t nonce) const { return nonce_ == nonce; }
    /// Returns true if the answer contains a new cookie, with which the host must register immediately.
    bool answered(const protocol::RegStatus& status);

    /// Returns true if the relay hasn't answered for so long that the host should repeat the registration
    /// before the next full round.
    bool resend_due(Instant now) const;
    std::uint32_t silent_rounds() const { return silent_rounds_; }
    const crypto::Hash& sent_digest() const { return sent_digest_; }

 private:
    enum class State { Idle, AwaitingCookie, CookieKnown };

    State state_ = State::Idle;
    std::optional<protocol::RegistrationCookie> cookie_;
    std::optional<std::uint64_t> nonce_;
    std::optional<Instant> last_send_;  // unset once it has been answered
    std::uint32_t silent_rounds_ = 0;
    crypto::Hash sent_digest_{};
};

}  // namespace quillomar::host
