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

/// The reasons why a relay's record about one of its hosts is rejected.
using HomeStatusRejectReason =
    std::variant<home_status_reject::UnknownHome, home_status_reject::AuthorityMismatch,
                 home_status_reject::BadSignature, home_status_reject::BadTtl, home_status_reject::FutureSkew,
                 home_status_reject::AlreadyExpired, home_status_reject::NotNewer,
                 home_status_reject::CapacityFull>;

/// The last records that the relays of other regions have sent about their hosts, signed with the key of
/// their region. Thread-safe.
class HomeStatusLedger {
 public:
    using PinnedKeys = std::map<std::string, crypto::Ed25519PublicKey>;

    explicit HomeStatusLedger(PinnedKeys pinned_keys, std::size_t capacity = 65536)
        : pinned_keys_(std::move(pinned_keys)), capacity_(capacity) {}

    /// Stores a record that was received from the relay of `peer_region`. Returns true if the host has become
    /// reachable from other regions, or has ceased to be.
    std::expected<bool, HomeStatusRejectReason> accept(const protocol::HomeStatusRecord& record,
                                                       const std::string& peer_region, Instant now,
                                                       std::uint64_t now_s);

    /// Returns true if the host's relay has withdrawn exactly this registration. Returns false if there is no
    /// record.
    bool vetoes_federation(const std::string& region, const std::string& host_id, std::uint64_t generation,
                           Instant now) const;

 private:
    struct HomeStatusEntry {
        std::pair<std::uint64_t, std::uint64_t> version;  ///< epoch and sequence number
        std::uint64_t generation = 0;
        bool federated = false;
        Instant expires;
        Instant retained_until;  ///< kept until this time to recognize older records
    };
    using Entries = std::map<std::pair<std::string, std::string>, HomeStatusEntry>;

    /// Removes entries that are no longer needed to recognize older records. Returns false if there are none.
    bool make_room(Instant now);

    const PinnedKeys pinned_keys_;
    const std::size_t capacity_;

    mutable std::mutex entries_lock_;
    Entries entries_;
    Instant last_sweep_{};
};

}  // namespace quillomar::pop
