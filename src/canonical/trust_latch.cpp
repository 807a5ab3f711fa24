#include "canonical/trust_latch.h"

namespace quillomar::canonical {
namespace {

struct Counter {
    std::string_view name;
    std::uint64_t LocalTrustLatch::*value;
};

constexpr Counter kCounters[] = {
    {"owner_generation", &LocalTrustLatch::owner_generation},
    {"account_key_generation", &LocalTrustLatch::account_key_generation},
    {"controller_state_epoch", &LocalTrustLatch::controller_state_epoch},
    {"snapshot_epoch", &LocalTrustLatch::snapshot_epoch},
    {"acl_version", &LocalTrustLatch::acl_version},
    {"freshness_crl_seq", &LocalTrustLatch::freshness_crl_seq},
    {"decision_highwater_seq", &LocalTrustLatch::decision_highwater_seq},
    {"revoke_list_generation", &LocalTrustLatch::revoke_list_generation},
    {"updated_at_ms", &LocalTrustLatch::updated_at_ms},
};

}  // namespace

Outcome<TrustLatchError> LocalTrustLatch::try_raise(LocalTrustLatch candidate) {
    if (candidate.account_id != account_id) return fail(trust_latch_error::AccountMismatch{});
    for (const Counter& counter : kCounters) {
        if (candidate.*counter.value < this->*counter.value) {
            return fail(trust_latch_error::Rollback{counter.name});
        }
    }
    *this = std::move(candidate);
    return {};
}

}  // namespace quillomar::canonical
