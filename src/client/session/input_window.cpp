#include "client/session/input_window.h"

#include <algorithm>

#include "base/rate_limits.h"

namespace quillomar::client {
namespace {

/// Maximum number of events in flight. Hosts wait for a lost event only until 256 later ones have arrived,
/// and a socket buffers about 270.
constexpr std::uint64_t kMaxInFlight = 200;
constexpr Duration kMinTimeout = 40ms;
constexpr std::uint32_t kMaxRetransmissions = 20;
constexpr Duration kMaxWait = 6s;
constexpr Duration kStalledAfter = 1s;

}  // namespace

void InputPendingWindow::record(Bytes payload, std::uint64_t timestamp_us, Instant now) {
    pending_.emplace(next_event_id_++, Pending{std::move(payload), now, now, timestamp_us, pending_.empty()});
}

std::vector<InputPendingWindow::Retransmit> InputPendingWindow::take_sendable(Instant now) {
    std::vector<Retransmit> due;
    if (pending_.empty()) return due;
    const std::uint64_t end = pending_.begin()->first + kMaxInFlight;
    for (auto at = pending_.lower_bound(next_to_send_); at != pending_.end() && at->first < end; ++at) {
        Pending& event = at->second;
        event.first_sent = event.last_sent = now;
        next_to_send_ = at->first + 1;
        due.push_back({event.payload, at->first, event.timestamp_us});
    }
    return due;
}

std::vector<InputPendingWindow::Retransmit> InputPendingWindow::due_for_retransmit(Instant now,
                                                                                   Duration round_trip,
                                                                                   std::size_t limit) {
    const Duration timeout = std::max(3 * round_trip, kMinTimeout);
    const base::Backoff backoff{timeout, 8 * timeout};
    std::vector<Retransmit> due;
    for (auto& [event_id, event] : pending_) {
        if (due.size() == limit || event_id >= next_to_send_) break;
        // The intervals grow, because otherwise a host that pauses for a second would be considered lost.
        if (now - event.last_sent < backoff.after(event.retransmissions + 1)) continue;
        event.last_sent = now;
        ++event.retransmissions;
        due.push_back({event.payload, event_id, event.timestamp_us});
    }
    return due;
}

std::optional<Duration> InputPendingWindow::ack_cumulative(std::uint64_t event_id, Instant now) {
    std::optional<Duration> round_trip;
    auto at = pending_.begin();
    while (at != pending_.end() && at->first <= event_id) {
        const Pending& event = at->second;
        if (event.alone && event.retransmissions == 0) round_trip = now - event.first_sent;
        at = pending_.erase(at);
        timeout_restarted_at_ = now;
    }
    return round_trip;
}

bool InputPendingWindow::is_stalled(Instant now) const {
    return !pending_.empty() &&
           now - std::max(pending_.begin()->second.first_sent, timeout_restarted_at_) >= kStalledAfter;
}

bool InputPendingWindow::has_timed_out(Instant now) const {
    const Instant restarted_at = std::max(timeout_restarted_at_, host_busy_at_);
    return std::any_of(pending_.begin(), pending_.lower_bound(next_to_send_), [&](const auto& entry) {
        const Pending& event = entry.second;
        if (event.first_sent < restarted_at) return now - restarted_at >= kMaxWait;
        return event.retransmissions >= kMaxRetransmissions || now - event.first_sent >= kMaxWait;
    });
}

}  // namespace quillomar::client
