#pragma once

#include <deque>
#include <set>

#include "pop/attach_regime.h"
#include "pop/tally.h"
#include "protocol/relay/relay_attach.h"

namespace quillomar::pop {

/// A controller that has signed its attach, and the nonce that identifies this attempt in its ClientHello.
struct AuthorizedController {
    crypto::Ed25519PublicKey key{};
    protocol::Nonce32 candidate_nonce{};
};

/// Detects repeated authorizations. If the cache is full, the oldest one is removed; if a single controller
/// has too many, its own oldest one.
class ClientAuthzReplayCache {
 public:
    static constexpr std::uint64_t kLifetimeUs = 30'000'000;

    /// Returns false if the authorization is a repetition.
    bool record(const protocol::TcpClientAuthorization& authorization, std::uint64_t now_us);

 private:
    static constexpr std::size_t kMaxEntries = 16384;
    static constexpr std::size_t kMaxPerController = 512;

    using Entry = std::pair<crypto::Ed25519PublicKey, crypto::Signature>;
    struct Recorded {
        std::uint64_t recorded_us;
        Entry entry;
    };

    void forget(const std::deque<Recorded>::iterator& recorded);

    std::deque<Recorded> by_age_;
    std::set<Entry> entries_;
    Tally<crypto::Ed25519PublicKey> each_;
};

/// Checks whether a controller may connect over TCP, according to the host's registration. Returns
/// std::nullopt if it may connect without having proved its identity. The error is a message for the log.
/// `challenge` is the one that was sent on this connection.
std::expected<std::optional<AuthorizedController>, std::string_view> check_client_attach_authz(
    const protocol::TcpAttach& attach, const AttachRegime& regime,
    const std::optional<protocol::Nonce32>& challenge, ClientAuthzReplayCache& replays, std::uint64_t now_us);

}  // namespace quillomar::pop
