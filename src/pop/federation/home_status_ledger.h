#pragma once

#include <map>
#include <mutex>

#include "base/clock.h"
#include "protocol/relay/home_status.h"

namespace quillomar::pop {

namespace home_status_reject {
struct UnknownHome {
    std::string region;
    DEBUG_PAYLOAD(UnknownHome, region)
};
struct AuthorityMismatch {
    std::string asserted;
    std::string delivered_by;
    DEBUG_FIELDS(AuthorityMismatch, asserted, delivered_by)
};
struct BadSignature {
    DEBUG_NAME(BadSignature)
};
struct BadTtl {
    std::uint32_t ttl;
    DEBUG_PAYLOAD(BadTtl, ttl)
};
struct FutureSkew {
    DEBUG_NAME(FutureSkew)
};
struct AlreadyExpired {
    DEBUG_NAME(AlreadyExpired)
};
struct NotNewer {
    std::pair<std::uint64_t, std::uint64_t> high_water;  ///< epoch and sequence number
    std::pair<std::uint64_t, std::uint64_t> offered;
    DEBUG_FIELDS(NotNewer, high_water, offered)
};
struct CapacityFull {
    DEBUG_NAME(CapacityFull)
};
}  // namespace home_status_reject

/// Why a relay's word about one of its hosts isn't taken.
using HomeStatusRejectReason =
    std::variant<home_status_reject::UnknownHome, home_status_reject::AuthorityMismatch,
                 home_status_reject::BadSignature, home_status_reject::BadTtl, home_status_reject::FutureSkew,
                 home_status_reject::AlreadyExpired, home_status_reject::NotNewer,
                 home_status_reject::CapacityFull>;

/// What the relays of other regions last said about their hosts, each in words signed with its region's key.
/// Any thread may use it.
class HomeStatusLedger {
 public:
    using PinnedKeys = std::map<std::string, crypto::Ed25519PublicKey>;

    explicit HomeStatusLedger(PinnedKeys pinned_keys, std::size_t capacity = 65536)
        : pinned_keys_(std::move(pinned_keys)), capacity_(capacity) {}

    /// Takes a record that came from the relay of `peer_region`, and says whether the host has become
    /// reachable from other regions, or is so no more.
    std::expected<bool, HomeStatusRejectReason> accept(const protocol::HomeStatusRecord& record,
                                                       const std::string& peer_region, Instant now,
                                                       std::uint64_t now_s);

    /// Whether the host's relay has withdrawn just this registration. No word about it is no veto.
    bool vetoes_federation(const std::string& region, const std::string& host_id, std::uint64_t generation,
                           Instant now) const;

 private:
    struct HomeStatusEntry {
        std::pair<std::uint64_t, std::uint64_t> version;  ///< epoch and sequence number
        std::uint64_t generation = 0;
        bool federated = false;
        Instant expires;
        Instant retained_until;  ///< until then it can tell an old record from a new one
    };
    using Entries = std::map<std::pair<std::string, std::string>, HomeStatusEntry>;

    /// Forgets what no older record can contradict any more; false when there is nothing of the kind.
    bool make_room(Instant now);

    const PinnedKeys pinned_keys_;
    const std::size_t capacity_;

    mutable std::mutex entries_lock_;
    Entries entries_;
    Instant swept_{};
};

}  // namespace quillomar::pop
