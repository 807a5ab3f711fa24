#pragma once

#include <deque>
#include <set>

#include "pop/attach_regime.h"
#include "pop/tally.h"
#include "protocol/relay/relay_attach.h"

namespace quillomar::pop {

/// A controller that signed its attach, and the nonce by which its ClientHello will name this attempt.
struct AuthorizedController {
    crypto::Ed25519PublicKey key{};
    protocol::Nonce32 candidate_nonce{};
};

/// The authorizations that are still young enough to come again. The oldest one makes room, and of a
/// controller that has many, its own.
class ClientAuthzReplayCache {
 public:
    static constexpr std::uint64_t kLifetimeUs = 30'000'000;

    /// False when it was there already.
    bool record(const protocol::TcpClientAuthorization& authorization, std::uint64_t now_us);

 private:
    static constexpr std::size_t kMost = 16384;
    static constexpr std::size_t kMostEach = 512;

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

/// Whether a controller may come over TCP, as the host's registration has it: nothing when it may without
/// having proved who it is, or the reason why it may not. `challenge` is what this connection was asked to
/// sign.
std::expected<std::optional<AuthorizedController>, std::string_view> check_client_attach_authz(
    const protocol::TcpAttach& attach, const AttachRegime& regime,
    const std::optional<protocol::Nonce32>& challenge, ClientAuthzReplayCache& replays, std::uint64_t now_us);

}  // namespace quillomar::pop
