#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>
#include <variant>

#include "base/debug_form.h"
#include "base/socket_address.h"

namespace quillomar::host {

/// What came of a submitted password or one-time code.
namespace auth_outcome {
struct Accepted {
    DEBUG_NAME(Accepted)
};
struct Denied {
    std::uint32_t failures;  ///< of this peer; 0 when nothing was counted
    DEBUG_FIELDS(Denied, failures)
};
struct LockedOut {
    std::uint32_t failures;
    std::uint64_t remaining_ms;
    DEBUG_FIELDS(LockedOut, failures, remaining_ms)
};
}  // namespace auth_outcome
using AuthOutcome = std::variant<auth_outcome::Accepted, auth_outcome::Denied, auth_outcome::LockedOut>;

/// Locks out who guesses: a subscriber for 5 minutes after 5 failures, everybody for 15 minutes after 20.
/// Times are Unix milliseconds.
class AuthThrottle {
 public:
    /// Asks whether the secret is right, unless the peer is locked out.
    AuthOutcome evaluate(const base::IpAddress& address, std::uint64_t now_ms,
                         const std::function<bool()>& is_right);

 private:
    struct Guesses {
        std::uint32_t failures = 0;
        std::uint64_t locked_until_ms = 0;  ///< 0: not locked

        void count_failure(std::uint64_t now_ms, std::uint32_t threshold, std::uint64_t lock_out_ms);
        bool is_locked(std::uint64_t now_ms) const { return now_ms < locked_until_ms; }
    };
    std::unordered_map<base::IpAddress, Guesses> by_peer_;
    Guesses all_;
};

}  // namespace quillomar::host
