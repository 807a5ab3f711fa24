#pragma once

#include "base/json_record.h"

namespace quillomar::canonical {

/// Why a latch keeps what it has.
namespace trust_latch_error {
struct AccountMismatch {
    DEBUG_NAME(AccountMismatch)
};
struct Rollback {
    std::string_view field;  ///< the first counter that would go down
    DEBUG_PAYLOAD(Rollback, field)
};
}  // namespace trust_latch_error

using TrustLatchError = std::variant<trust_latch_error::AccountMismatch, trust_latch_error::Rollback>;

/// The highest trust state that this client has accepted for an account. Its counters only rise, so nobody
/// can feed it older material than it has seen. It is stored and told like this, too.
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
    std::string last_trust_snapshot_sha256 = {};  ///< in hexadecimal
    std::uint64_t updated_at_ms = 0;

    /// Takes the candidate over as a whole, unless it is for another account or would lower a counter.
    Outcome<TrustLatchError> try_raise(LocalTrustLatch candidate);

    JSON_RECORD(LocalTrustLatch, account_id, owner_generation, account_key_generation, controller_state_epoch,
                snapshot_epoch, acl_version, freshness_crl_seq, decision_highwater_seq,
                revoke_list_generation, last_trust_snapshot_sha256, updated_at_ms)
};

}  // namespace quillomar::canonical
