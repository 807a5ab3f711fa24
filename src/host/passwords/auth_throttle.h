#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>

#include "base/clock.h"
#include "base/debug_form.h"
#include "base/socket_address.h"

namespace quillomar::host {

/// The result of checking a password or one-time code.
namespace auth_outcome {
struct Accepted {
    DEBUG_NAME(Accepted)
};
struct Denied {
    std::uint32_t failures;  ///< failures of this peer; 0 if failures aren't counted
    DEBUG_FIELDS(Denied, failures)
};
struct LockedOut {
    std::uint32_t failures;
    std::uint64_t remaining_ms;
    DEBUG_FIELDS(LockedOut, failures, remaining_ms)
};
}  // namespace auth_outcome
using AuthOutcome = std::variant<auth_outcome::Accepted, auth_outcome::Denied, auth_outcome::LockedOut>;

/// Limits how often controllers can guess the access password. A subscriber is locked out for 5 minutes after
/// 5 failures; all controllers are locked out for 15 minutes after 20 failures. Only one secret is checked at
/// a time, so guessing on many connections doesn't help. Thread-safe.
class AuthThrottle {
 public:
    /// Calls `is_right` to check the password, unless the peer is locked out.
    AuthOutcome evaluate(const base::IpAddress& address, Instant now, const std::function<bool()>& is_right);

    /// Blocks while another secret is being checked. For secrets that don't need a limit. Checks must not run
    /// in parallel, because each needs 20 MB of memory.
    std::unique_lock<std::mutex> await_turn() { return std::unique_lock(guesses_lock_); }

 private:
    struct Guesses {
        std::uint32_t failures = 0;
        std::optional<Instant> locked_until = {};

        void count_failure(Instant now, std::uint32_t threshold, Duration lock_out);
        bool is_locked(Instant now) const { return locked_until && now < *locked_until; }
    };
    std::mutex guesses_lock_;
    std::unordered_map<base::IpAddress, Guesses> by_peer_;
    Guesses all_;
};

}  // namespace quillomar::host
