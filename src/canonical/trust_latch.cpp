/*
 * Raises a latch in two phases: it compares the counters of both states first and replaces the
 * whole latch only after all have passed, so a rejected candidate changes nothing.
 */
#include "canonical/trust_latch.h"

#include "base/record_fields.h"

namespace quillomar::canonical {
namespace {

using Counters = std::vector<std::pair<std::string_view, std::uint64_t>>;

Counters counters_of(const LocalTrustLatch& latch) {
    Counters counters;
    base::each_field(latch, [&](std::string_view name, const auto& value) {
        // Selects fields by type, so updated_at_ms counts as a counter too, while the two strings
        // are left out.
        if constexpr (std::is_integral_v<std::decay_t<decltype(value)>>) counters.emplace_back(name, value);
    });
    return counters;
}

}  // namespace

Outcome<TrustLatchError> LocalTrustLatch::try_raise(LocalTrustLatch candidate) {
    if (candidate.account_id != account_id) return fail(trust_latch_error::AccountMismatch{});
    const Counters present = counters_of(*this);
    const Counters next = counters_of(candidate);
    // Both lists come from the same type, so equal indexes mean the same field. An equal counter
    // passes.
    for (std::size_t i = 0; i < present.size(); ++i) {
        if (next[i].second < present[i].second) return fail(trust_latch_error::Rollback{present[i].first});
    }
    *this = std::move(candidate);
    return {};
}

}  // namespace quillomar::canonical
