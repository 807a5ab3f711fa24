/*
 * Sorts each ClientHello into admit, retry or refuse. A hello without a cookie is answered with
 * one that is bound to its sender, and no record of that sender's hello is kept: what has to be
 * checked later travels in the cookie. When the hello comes back with it, the gate verifies the
 * cookie, looks for a replayed nonce and then charges a budget. check() never records a nonce, so
 * the caller has to follow an admission with record_hello_nonce(). Both take gate_lock_, and the
 * private methods rely on it being held.
 */
#include "host/admission/client_hello_gate.h"

#include <utility>

#include "protocol/handshake/source_cookie.h"

namespace quillomar::host {
namespace {

constexpr Duration kNonceLifetime = 125s;  // longer than the lifetime of a cookie
constexpr std::size_t kMaxNonces = 65536;

constexpr Duration kKeyLifetime = 600s;
constexpr std::uint32_t kVerifiedPerSecond = 256;
constexpr std::uint32_t kUnverifiedPerSecond = 4096;

/// Returns the address's /24 network (IPv4) or /64 network (IPv6).
base::IpAddress network_of(const base::IpAddress& address) {
    const base::IpAddress ip = address.subscriber();
    const ByteView octets = ip.octets();
    return ip.is_v4() ? base::IpAddress::v4(octets[0], octets[1], octets[2], 0) : ip;
}

}  // namespace

// Checks the age as well as the presence, because expired entries stay in the map until insert()
// sweeps it.
bool ClientHelloReplayCache::contains(const protocol::CandidateNonce& nonce, Instant now) const {
    auto found = recorded_.find(nonce);
    return found != recorded_.end() && now - found->second < kNonceLifetime;
}

bool ClientHelloReplayCache::insert(const protocol::CandidateNonce& nonce, Instant now) {
    if (contains(nonce, now)) return false;
    // Expired entries are removed early, because each keeps a page of its session's memory from being
    // returned to the system.
    if (now - swept_ >= kNonceLifetime || recorded_.size() >= kMaxNonces) {
        std::erase_if(recorded_, [&](const auto& entry) { return now - entry.second >= kNonceLifetime; });
        swept_ = now;
    }
    // If the map is still full after the sweep, the new nonce is turned away. Evicting a live
    // entry instead would let its hello be replayed.
    if (recorded_.size() >= kMaxNonces) return false;
    // An expired entry for the same nonce may have survived if no sweep was due. A plain insert
    // would keep its old time.
    recorded_.insert_or_assign(nonce, now);
    return true;
}

ClientHelloGate::CookieKey ClientHelloGate::CookieKey::generate(std::uint8_t id, Instant now) {
    CookieKey key{id, {}, now};
    crypto::fill_random(key.key.mutable_view());
    return key;
}

// Key 0 never issues a cookie. It gives previous_key_ a random value until the first rotation.
ClientHelloGate::ClientHelloGate(Instant now, std::uint64_t unix_ms)
    : created_(now),
      created_unix_ms_(unix_ms),
      current_key_(CookieKey::generate(1, now)),
      previous_key_(CookieKey::generate(0, now)),
      unverified_(kUnverifiedPerSecond, now),
      verified_(kVerifiedPerSecond, now) {}

ClientHelloGate::Verdict ClientHelloGate::check(const protocol::Frame& frame,
                                                const base::SocketAddress& source, Instant now) {
    auto hello = protocol::parse_client_hello_v3(frame.payload);
    if (!hello) return Refuse{"ClientHello unparseable"};
    std::lock_guard lock(gate_lock_);
    // No timer rotates the keys, so this has to come before a cookie is issued or verified.
    rotate_key(now);
    if (hello->cookie.empty()) return check_without_cookie(*hello, frame.connection_id, source.ip, now);
    return check_with_cookie(*hello, frame.connection_id, source.ip, now);
}

// Two copies of a hello can both pass check() before either is recorded. The insertion under the
// lock decides which one wins, so the caller must drop the hello on false.
bool ClientHelloGate::record_hello_nonce(const protocol::CandidateNonce& nonce, Instant now) {
    std::lock_guard lock(gate_lock_);
    return used_nonces_.insert(nonce, now);
}

ClientHelloGate::Verdict ClientHelloGate::check_with_cookie(const protocol::ClientHelloV3& hello,
                                                            std::uint64_t connection_id,
                                                            const base::IpAddress& source, Instant now) {
    if (!verify_cookie(hello, connection_id, source, now)) return Refuse{"source-address cookie invalid"};
    if (used_nonces_.contains(hello.candidate_nonce, now))
        return Refuse{"replayed ClientHello (nonce already used)"};
    // The budget is touched only after the cookie and the nonce have passed, so forged and
    // replayed hellos don't use it up.
    verified_.refill(now);
    if (verified_.tokens() == 0) return Refuse{"verified ClientHello budget exhausted"};
    if (verified_.scarce() && !network_limiter_.allow(network_of(source), now))
        return Refuse{"verified ClientHello budget for this source prefix exhausted"};
    verified_.take();
    return Admit{};
}

ClientHelloGate::Verdict ClientHelloGate::check_without_cookie(const protocol::ClientHelloV3& hello,
                                                               std::uint64_t connection_id,
                                                               const base::IpAddress& source, Instant now) {
    unverified_.refill(now);
    if (unverified_.tokens() == 0) return Refuse{"unverified ClientHello: retry token bucket exhausted"};
    if (unverified_.scarce() && !network_limiter_.allow(network_of(source), now))
        return Refuse{"retry cookie budget for this source prefix exhausted"};
    unverified_.take();

    // The port isn't part of the cookie, so it may differ when the hello returns.
    protocol::SourceCookie cookie{current_key_.id, minute(now),           connection_id,
                                  source,          hello.candidate_nonce, {}};
    crypto::fill_random(cookie.retry_nonce);
    auto payload = protocol::encode_hello_retry_v2(hello.candidate_nonce, cookie.retry_nonce,
                                                   cookie.encode(current_key_.key));
    if (!payload) return Refuse{"ClientHello unusable for a retry cookie"};
    return Retry{*std::move(payload)};
}

bool ClientHelloGate::verify_cookie(const protocol::ClientHelloV3& hello, std::uint64_t connection_id,
                                    const base::IpAddress& source, Instant now) const {
    auto cookie = protocol::SourceCookie::decode(hello.cookie);
    if (!cookie || cookie->connection_id != connection_id || cookie->address != source ||
        cookie->candidate_nonce != hello.candidate_nonce) {
        return false;
    }
    // A cookie is valid until the end of the minute after the one in which it was issued.
    std::uint32_t age = minute(now) - cookie->minute;
    // The subtraction is unsigned, so a minute in the future wraps to a huge age and is rejected
    // too. A cookie from minute 10 is valid in minutes 10 and 11, thus for less than 120 seconds.
    if (age > 1) return false;
    // The fields compared above come from the sender and prove nothing until the received bytes
    // match under one of the keys.
    return (cookie->key_id == current_key_.id && cookie->is_encoded_as(hello.cookie, current_key_.key)) ||
           (cookie->key_id == previous_key_.id && cookie->is_encoded_as(hello.cookie, previous_key_.key));
}

void ClientHelloGate::rotate_key(Instant now) {
    if (now - current_key_.created < kKeyLifetime) return;
    // The key dropped here issued its last cookie at least 600 seconds ago, so no valid cookie
    // depends on it. The id wraps from 255 to 0, which is harmless because just two neighbouring
    // ids are in use.
    previous_key_ = std::exchange(current_key_, CookieKey::generate(current_key_.id + 1, now));
}

/// Returns the current minute since the epoch. It follows the clock only at the start, so changing the clock
/// later doesn't invalidate cookies.
std::uint32_t ClientHelloGate::minute(Instant now) const {
    // Rounds down: a gate created at 59'000 ms is in minute 0, and one second later in minute 1.
    auto since_created = std::chrono::duration_cast<std::chrono::minutes>(
        now - created_ + std::chrono::milliseconds(created_unix_ms_));
    return static_cast<std::uint32_t>(since_created.count());
}

}  // namespace quillomar::host
