#pragma once

#include "base/json_record.h"

namespace quillomar::canonical {

/// The reasons why a latch rejects an update.
namespace trust_latch_error {
struct AccountMismatch {
    DEBUG_NAME(AccountMismatch)
};
struct Rollback {
    std::string_view field;  ///< the first counter that would decrease
    DEBUG_PAYLOAD(Rollback, field)
};
}  // namespace trust_latch_error

using TrustLatchError = std::variant<trust_latch_error::AccountMismatch, trust_latch_error::Rollback>;

/// The highest trust state that this client has accepted for an account. Its counters never decrease, so old
/// documents can't be replayed. Stored and reported in this form.
struct LocalTrustLatch {
    std::string account_id;
    std::uint64_t owner_generation = 0;
    std::uint64_t account_key_generation = 0;
    std::uint64_t controller_state_epoch = 0;
    std::uint64_t snapshot_epoch = 0;
    std::uint64_t acl_version = 0;
    std::uint64_t freshness_crl_seq = 0;
    std::uint64_t decision_highwater_seq = 0;
    std::uint64_t revoke_list_generation = 0;
    std::string last_trust_snapshot_sha256 = {};  ///< hexadecimal
    std::uint64_t updated_at_ms = 0;

    /// Replaces the latch with the candidate, unless it belongs to another account or would lower a counter.
    Outcome<TrustLatchError> try_raise(LocalTrustLatch candidate);

    JSON_RECORD(LocalTrustLatch, account_id, owner_generation, account_key_generation, controller_state_epoch,
                snapshot_epoch, acl_version, freshness_crl_seq, decision_highwater_seq,
                revoke_list_generation, last_trust_snapshot_sha256, updated_at_ms)
};

}  // namespace quillomar::canonical
