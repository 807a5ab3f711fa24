#include "pop/admission/admission_queries.h"

#include <algorithm>
#include <utility>

#include "pop/source_prefix.h"

namespace quillomar::pop {
namespace {

constexpr Duration kDeadline = std::chrono::milliseconds(kAdmissionDeadlineMs);
constexpr std::size_t kMaxPending = 512, kMaxPostponed = 512;
constexpr Duration kRetryInterval = 250ms;
constexpr TokenRate kTotalRate{64, 32};

}  // namespace

AdmissionQueries::AdmissionQueries(Submit submit, Instant now, double growth)
    : submit_(std::move(submit)), all_(kTotalRate * growth, now) {}

std::optional<QueryRefusal> AdmissionQueries::start(AdmissionRequest request, bool published, Instant now) {
    const std::uint64_t connection_id = request.connection_id;
    const bool within_rates = published || (sources_.take(request.source.ip, now) &&
                                            (!all_.low(now) || may_use_reserve(request, now)));
    if (!within_rates || !all_.take(now)) {
        // Version 4 doesn't prove its address, so it could fill the table with forged hosts.
        if (std::holds_alternative<protocol::RegistrationV5>(request.registration) &&
            postponed_.size() < kMaxPostponed)
            postponed_.insert_or_assign(connection_id, std::move(request));
        return QueryRefusal::RateLimited;
    }
    if (pending_.size() >= kMaxPending && !current_.contains(connection_id)) return QueryRefusal::PendingFull;
    drop_current(connection_id);

    const std::uint64_t number = next_++;
    const Query& query =
        pending_.emplace(number, Query{number, std::move(request), now + kDeadline}).first->second;
    current_[connection_id] = number;
    if (submit_(query)) return std::nullopt;
    drop_current(connection_id);
    return QueryRefusal::WorkerQueueFull;
}

bool AdmissionQueries::may_use_reserve(const AdmissionRequest& request, Instant now) {
    const bool address_shown = std::holds_alternative<protocol::RegistrationV5>(request.registration);
    return address_shown && reserve_.allow(source_prefix(request.source.ip), now);
}

std::optional<AdmissionQueries::Query> AdmissionQueries::settle(std::uint64_t number) {
    auto query = pending_.extract(number);
    if (!query) return std::nullopt;
    const auto current = current_.find(query.mapped().request.connection_id);
    if (current != current_.end() && current->second == number) current_.erase(current);
    return std::move(query.mapped());
}

void AdmissionQueries::update(Instant now) {
    // All queries have the same time limit, so the oldest one expires first.
    while (!pending_.empty() && pending_.begin()->second.deadline <= now) settle(pending_.begin()->first);
    std::erase_if(denied_, [&](const auto& denial) {
        const auto current = current_.find(denial.first);
        return current == current_.end() || current->second > denial.second;
    });
    if (now < next_retry_) return;
    next_retry_ = now + kRetryInterval;
    for (auto& [connection_id, request] : std::exchange(postponed_, {}))
        start(std::move(request), false, now);
}

void AdmissionQueries::record_denial(std::uint64_t connection_id) {
    if (next_ > 0) {
        std::uint64_t& last = denied_[connection_id];
        last = std::max(last, next_ - 1);
    }
    drop_current(connection_id);
}

bool AdmissionQueries::superseded(std::uint64_t connection_id, std::uint64_t number) const {
    const auto denial = denied_.find(connection_id);
    return denial != denied_.end() && denial->second >= number;
}

void AdmissionQueries::drop_current(std::uint64_t connection_id) {
    postponed_.erase(connection_id);
    if (const auto current = current_.find(connection_id); current != current_.end()) {
        pending_.erase(current->second);
        current_.erase(current);
    }
}

}  // namespace quillomar::pop
