#pragma once

#include <functional>
#include <string>

#include "base/result.h"
#include "host/link/session_link.h"
#include "host/passwords/auth_throttle.h"
#include "host/passwords/host_auth.h"

namespace quillomar::host {

/// The connection on which a controller without a trusted key shows its password, right after the handshake.
struct PasswordExchange {
    SessionLink& link;
    AuthThrottle& throttle;

    /// Makes the admission last; false when it is over. Called at most once, for a right password.
    std::function<bool()> commit_admission;
    /// Hears of each answer that was sent; may be absent.
    std::function<void(const AuthOutcome&)> audit;
    /// Hears of the peer's frames in the clear, which are late or repeated parts of the handshake. True when
    /// the controller begins anew: that ends the exchange.
    std::function<bool(const ReceivedFrame&)> handshake_frame = nullptr;
};

/// Receives one access password or one-time code, judges it and answers. Success means that the controller is
/// admitted; every error ends the session.
Outcome<std::string> handle_auth_password(const PasswordExchange& exchange, const EffectiveHostAuth& config);

}  // namespace quillomar::host
