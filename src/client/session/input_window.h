#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"

namespace quillomar::client {

/// The input events that the host hasn't acknowledged yet, numbered from 1. They are sent again until it
/// does. If the user enters a long text, only as many events are in flight as the host can buffer.
class InputPendingWindow {
 public:
    /// A text of this many characters uses about 20 MB until the host has typed it.
    static constexpr std::size_t kMaxEvents = 100'000;

    struct Retransmit {
        Bytes payload;
        std::uint64_t event_id;
        std::uint64_t timestamp_us;
    };

    std::uint64_t next_event_id() const { return next_event_id_; }
    bool empty() const { return pending_.empty(); }
    bool full() const { return pending_.size() >= kMaxEvents; }
    /// Adds the event with the id next_event_id().
    void record(Bytes payload, std::uint64_t timestamp_us, Instant now);
    /// Returns the events that can now be sent for the first time.
    std::vector<Retransmit> take_sendable(Instant now);

    /// Returns the oldest events that must be sent again. The interval is three round trips, but at least 40
    /// ms. It doubles with each repetition, up to eight times the initial value.
    std::vector<Retransmit> due_for_retransmit(Instant now, Duration round_trip, std::size_t limit);

    /// Removes all events up to this id. Returns the round-trip time if it can be derived: an event was sent
    /// only once, and no earlier event was pending.
    std::optional<Duration> ack_cumulative(std::uint64_t event_id, Instant now);

    /// Returns true if events are pending, and the host hasn't acknowledged any for a second.
    bool is_stalled(Instant now) const;
    /// Returns true if the host hasn't acknowledged an event for 6 seconds or after 20 repetitions, and has
    /// acknowledged no other event in the meantime.
    bool has_timed_out(Instant now) const;
    /// Call this after the process was suspended. Restarts the timeout of has_timed_out().
    void resume(Instant now) { timeout_restarted_at_ = now; }
    /// Call this if the host is busy and will acknowledge events later. Restarts the timeout of
    /// has_timed_out(), but events are still stalled.
    void host_is_busy(Instant now) { host_busy_at_ = now; }

 private:
    struct Pending {
        Bytes payload;
        Instant first_sent;
        Instant last_sent;
        std::uint64_t timestamp_us;
        bool alone;  ///< no earlier event was pending
        std::uint32_t retransmissions = 0;
    };

    std::uint64_t next_event_id_ = 1;
    std::uint64_t next_to_send_ = 1;
    std::map<std::uint64_t, Pending> pending_;  ///< by event id
    Instant timeout_restarted_at_{};
    Instant host_busy_at_{};
};

}  // namespace quillomar::client
