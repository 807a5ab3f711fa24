#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string_view>
#include <variant>

#include "base/clock.h"
#include "base/rate_limits.h"
#include "base/socket_address.h"
#include "crypto/suite.h"
#include "protocol/frame.h"
#include "protocol/handshake/handshake_records.h"

namespace quillomar::host {

/// Minimum size of a ClientHello of any version.
constexpr std::size_t kMinClientHelloSize = 136;

/// Remembers the nonces of ClientHellos for two minutes, to detect replays. Not thread-safe.
class ClientHelloReplayCache {
 public:
    bool contains(const protocol::CandidateNonce& nonce, Instant now) const;
    /// Returns false if the nonce has already been used, or if there is no space for it.
    bool insert(const protocol::CandidateNonce& nonce, Instant now);
    std::size_t size() const { return recorded_.size(); }

 private:
    std::map<protocol::CandidateNonce, Instant> recorded_;
    Instant swept_;
};

/// Checks every ClientHello before the host does any expensive work for it.
///
/// An unknown sender first gets a cookie. By returning it, the sender proves that it receives at its address.
/// ClientHellos with and without a cookie have separate budgets, and no single network can use up either of
/// them. Thread-safe.
class ClientHelloGate {
 public:
    struct Admit {};
    struct Retry {
        Bytes payload;  ///< payload of the HsHelloRetryCookie frame for the sender
    };
    struct Refuse {
        std::string_view reason;
    };
    using Verdict = std::variant<Admit, Retry, Refuse>;

    explicit ClientHelloGate(Instant now, std::uint64_t unix_ms = base::unix_time_ms());

    /// Admits a hello that has a valid cookie and an unused nonce. Call record_hello_nonce() to mark the
    /// nonce as used.
    Verdict check(const protocol::Frame& frame, const base::SocketAddress& source, Instant now);

    /// Marks the nonce of an admitted hello as used. Returns false if another hello has used it already.
    bool record_hello_nonce(const protocol::CandidateNonce& nonce, Instant now);

 private:
    struct CookieKey {
        std::uint8_t id;
        crypto::Secret32 key;
        Instant created;

        static CookieKey generate(std::uint8_t id, Instant now);
    };

    Verdict check_with_cookie(const protocol::ClientHelloV3& hello, std::uint64_t connection_id,
                              const base::IpAddress& source, Instant now);
    Verdict check_without_cookie(const protocol::ClientHelloV3& hello, std::uint64_t connection_id,
                                 const base::IpAddress& source, Instant now);
    bool verify_cookie(const protocol::ClientHelloV3& hello, std::uint64_t connection_id,
                       const base::IpAddress& source, Instant now) const;
    void rotate_key(Instant now);
    std::uint32_t minute(Instant now) const;

    const Instant created_;
    const std::uint64_t created_unix_ms_;

    std::mutex gate_lock_;  // guards the fields below
    CookieKey current_key_;
    CookieKey previous_key_;
    ClientHelloReplayCache used_nonces_;
    base::SecondBudget unverified_;
    base::SecondBudget verified_;
    /// Limits each network once most of a budget is used up.
    base::PerKeyRateLimiter<base::IpAddress> network_limiter_{8};
};

}  // namespace quillomar::host
