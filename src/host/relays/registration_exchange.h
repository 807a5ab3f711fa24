#pragma once

#include "base/clock.h"
#include "protocol/relay/registration_status.h"

namespace quillomar::host {

/// Where the host stands with one relay in the exchange of version 5: a probe earns a cookie, and the bound
/// registration shows it.
class RegistrationExchange {
 public:
    enum class Step { Wait, Probe, Bound };

    /// What a round sends. A send that got no answer within 3 seconds counts as silence first, which
    /// silent_rounds() tells.
    Step next(Instant now);
    const std::optional<protocol::RegistrationCookie>& cookie() const { return cookie_; }
    void sent(const protocol::RegistrationV5& registration, Instant now);

    /// Only the answer to the last registration counts, and only once.
    bool awaits(std::uint64_t nonce) const { return nonce_ == nonce; }
    /// True when there is a new cookie to register with at once.
    bool answered(const protocol::RegStatus& status);

    /// True when the relay has been silent for so long that it's asked again before the next full round.
    bool resend_due(Instant now) const;
    std::uint32_t silent_rounds() const { return silent_; }
    const crypto::Hash& sent_digest() const { return sent_digest_; }

 private:
    enum class State { Idle, AwaitingCookie, CookieKnown };

    State state_ = State::Idle;
    std::optional<protocol::RegistrationCookie> cookie_;
    std::optional<std::uint64_t> nonce_;
    std::optional<Instant> last_send_;  // that wasn't answered yet
    std::uint32_t silent_ = 0;
    crypto::Hash sent_digest_{};
};

}  // namespace quillomar::host
