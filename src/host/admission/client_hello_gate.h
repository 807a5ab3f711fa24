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

/// A ClientHello has at least so many bytes, whatever its version.
constexpr std::size_t kShortestClientHello = 136;

/// The nonces of the ClientHellos that were used in the last two minutes.
class ClientHelloReplayCache {
 public:
    bool contains(const protocol::CandidateNonce& nonce, Instant now) const;
    /// False for a nonce that was used already, and when there is no room for it.
    bool insert(const protocol::CandidateNonce& nonce, Instant now);
    std::size_t size() const { return recorded_.size(); }

 private:
    std::map<protocol::CandidateNonce, Instant> recorded_;
    Instant swept_;
};

/// Judges every ClientHello before the host does any work for it.
///
/// A stranger first gets a cookie, which shows that it receives at its address. Hellos with a cookie and
/// those without have budgets of their own, which no single network can use up. Any thread may call it.
class ClientHelloGate {
 public:
    struct Admit {};
    struct Retry {
        Bytes payload;  ///< of the HsHelloRetryCookie frame that answers the source
    };
    struct Refuse {
        std::string_view reason;
    };
    using Verdict = std::variant<Admit, Retry, Refuse>;

    explicit ClientHelloGate(Instant now, std::uint64_t unix_ms = base::unix_time_ms());

    /// Admits a hello with a good cookie and a nonce that wasn't used yet. The nonce isn't used up by that.
    Verdict check(const protocol::Frame& frame, const base::SocketAddress& source, Instant now);

    /// Uses up the nonce of an admitted hello; false when another hello did so before.
    bool record_hello_nonce(const protocol::CandidateNonce& nonce, Instant now);

 private:
    struct CookieKey {
        std::uint8_t id;
        crypto::Secret32 key;
        Instant created;

        static CookieKey draw(std::uint8_t id, Instant now);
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

    std::mutex gate_lock_;  // guards all of the below
    CookieKey current_key_;
    CookieKey previous_key_;
    ClientHelloReplayCache used_nonces_;
    base::SecondBudget unverified_;
    base::SecondBudget verified_;
    base::ShareLimiter<base::IpAddress> scarce_{8};  // of what is left of the budgets, for each network
};

}  // namespace quillomar::host
