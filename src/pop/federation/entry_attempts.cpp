#include "pop/federation/entry_attempts.h"

namespace quillomar::pop {
namespace {

constexpr Duration kRedeemTimeout = 15s;

bool same_stream(const AwaitedController& awaited, const TunnelConnections::Handle& tunnel,
                 StreamRef stream) {
    return awaited.tunnel == tunnel && awaited.stream == stream;
}

}  // namespace

void EntryAttempts::add(AwaitedController awaited) {
    std::lock_guard lock(awaited_lock_);
    awaited_.insert_or_assign({awaited.terms.connection_id, awaited.terms.candidate_nonce},
                              std::move(awaited));
}

std::optional<AwaitedController> EntryAttempts::redeem(const protocol::ZqRv1FedAttach& attach, Instant now) {
    const Key key{attach.connection_id, attach.candidate_nonce};
    std::optional<AwaitedController> awaited;
    {
        std::lock_guard lock(awaited_lock_);
        const auto found = awaited_.find(key);
        if (found == awaited_.end()) return std::nullopt;
        awaited = found->second;
    }
    if (now - awaited->created > kRedeemTimeout || !verify_fed_proof(awaited->terms, attach.proof))
        return std::nullopt;
    std::lock_guard lock(awaited_lock_);
    const auto found = awaited_.find(key);
    // Another connection may have been faster.
    if (found == awaited_.end() || !same_stream(found->second, awaited->tunnel, awaited->stream))
        return std::nullopt;
    awaited_.erase(found);
    return awaited;
}

void EntryAttempts::remove(const FedProofTerms& terms, const TunnelConnections::Handle& tunnel,
                           StreamRef stream) {
    std::lock_guard lock(awaited_lock_);
    const auto found = awaited_.find({terms.connection_id, terms.candidate_nonce});
    if (found != awaited_.end() && same_stream(found->second, tunnel, stream)) awaited_.erase(found);
}

}  // namespace quillomar::pop
