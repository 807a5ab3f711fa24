#pragma once

#include <functional>
#include <string>

#include "base/result.h"
#include "host/link/session_link.h"
#include "host/passwords/auth_throttle.h"
#include "host/passwords/host_auth.h"

namespace quillomar::host {

/// The connection to a controller without a trusted key, which sends its password right after the handshake.
struct PasswordExchange {
    SessionLink& link;
    AuthThrottle& throttle;

    /// Makes the admission final. Returns false if it is no longer valid. Called only after a correct
    /// password.
    std::function<bool()> commit_admission;
    /// Called with each answer that was sent. Optional.
    std::function<void(const AuthOutcome&)> audit;
    /// Called with the peer's unencrypted frames, which are late or repeated parts of the handshake. Returns
    /// true if the controller starts again, which ends the exchange. Optional.
    std::function<bool(const ReceivedFrame&)> handshake_frame = nullptr;
};

/// Receives an access password or a one-time code, checks it and answers. Returns an error if the controller
/// isn't admitted; the session then ends.
Outcome<std::string> handle_auth_password(const PasswordExchange& exchange, const EffectiveHostAuth& config);

}  // namespace quillomar::host
