#include "pop/tcp/pending_attach.h"

#include <algorithm>
#include <functional>

#include "base/result.h"

namespace quillomar::pop {
namespace {

constexpr Duration kLifetime = 60s;
constexpr std::size_t kMaxQueued = 8;
constexpr std::ptrdiff_t kMaxAuthorized = 4;
constexpr std::ptrdiff_t kMaxAnonymousPerSource = 2;

bool is_anonymous(const ClientCandidate& candidate) { return !candidate.controller; }

}  // namespace

std::expected<std::optional<ClientCandidate>, PendingAttach::Refusal> PendingAttach::enqueue_client_candidate(
    ClientCandidate candidate) {
    std::optional<ClientCandidate> evicted;
    if (candidate.controller && may_queue_as_authorized(*candidate.controller)) {
        if (candidates.size() >= kMaxQueued) evicted = evict(std::ranges::find_if(candidates, is_anonymous));
        candidates.push_back(std::move(candidate));
        return evicted;
    }

    candidate.controller.reset();
    const auto queued_from = [&](const base::IpAddress& source) {
        return std::ranges::count_if(candidates, [&](const ClientCandidate& other) {
            return is_anonymous(other) && other.source == source;
        });
    };
    if (queued_from(candidate.source) >= kMaxAnonymousPerSource) return fail(Refusal::PerSource);
    if (candidates.size() >= kMaxQueued) {
        const auto crowding = std::ranges::find_if(candidates, [&](const ClientCandidate& other) {
            return is_anonymous(other) && queued_from(other.source) >= kMaxAnonymousPerSource;
        });
        if (crowding == candidates.end()) return fail(Refusal::QueueFull);
        evicted = evict(crowding);
    }
    candidates.push_back(std::move(candidate));
    return evicted;
}

bool PendingAttach::may_queue_as_authorized(const AuthorizedController& controller) const {
    return std::ranges::count_if(candidates, std::not_fn(is_anonymous)) < kMaxAuthorized &&
           std::ranges::none_of(
               candidates,
               [&](const ClientCandidate& other) {
                   return other.controller && other.controller->key == controller.key;
               });
}

ClientCandidate PendingAttach::evict(const std::deque<ClientCandidate>::iterator& candidate) {
    ClientCandidate evicted = std::move(*candidate);
    candidates.erase(candidate);
    return evicted;
}

PendingPair PendingAttach::take_pending_pair(std::uint64_t connection_id) {
    std::ranges::stable_partition(candidates, std::not_fn(is_anonymous));
    return {connection_id, std::move(*host), std::move(candidates)};
}

AttachedLeg PendingAttach::take_leg(const AttachedLeg& leg) {
    if (host && &*host == &leg) return *std::exchange(host, std::nullopt);
    return evict(std::ranges::find_if(candidates, [&](const AttachedLeg& other) { return &other == &leg; }));
}

void PendingAttach::expire(Instant now, std::vector<AttachedLeg>& expired) {
    if (host && now - host->arrived >= kLifetime) expired.push_back(*std::exchange(host, std::nullopt));
    std::erase_if(candidates, [&](ClientCandidate& candidate) {
        if (now - candidate.arrived < kLifetime) return false;
        expired.push_back(std::move(candidate));
        return true;
    });
}

}  // namespace quillomar::pop
