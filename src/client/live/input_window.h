#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"

namespace quillomar::client {

/// The input events that the host has not acknowledged yet. They are numbered 1, 2, 3 ... and sent again
/// until it does. Of a long text only so much is on its way as the host has room for.
class InputPendingWindow {
 public:
    static constexpr std::size_t kMostEvents = 2048;

    struct Retransmit {
        Bytes payload;
        std::uint64_t event_id;
        std::uint64_t timestamp_us;
    };

    std::uint64_t next_event_id() const { return next_event_id_; }
    bool empty() const { return pending_.empty(); }
    bool full() const { return pending_.size() >= kMostEvents; }
    /// Takes the event with that number.
    void record(Bytes payload, std::uint64_t timestamp_us, Instant now);
    /// Those whose turn it is to go out for the first time.
    std::vector<Retransmit> take_turn(Instant now);

    /// The oldest events that have waited three round trips, and 40 ms at least, since they were sent; twice
    /// as long after each repetition, up to eight times.
    std::vector<Retransmit> due_for_retransmit(Instant now, Duration round_trip, std::size_t limit);

    /// Drops all events up to this one. Gives the round trip when one of them had been sent only once, and
    /// while the host had nothing else to do: it acknowledges what has happened.
    std::optional<Duration> ack_cumulative(std::uint64_t event_id, Instant now);

    /// True when the host leaves an event unacknowledged for 6 seconds or 20 repetitions, and acknowledges no
    /// other meanwhile: a long text takes its time.
    bool any_exhausted(Instant now) const;
    /// The process was suspended until now: that time does not count against the host.
    void resume(Instant now) { patient_since_ = now; }
    /// Once the person has ended the session: whether the host still takes what was typed before.
    bool worth_waiting_for(Instant ended_at, Duration round_trip, Instant now) const;

 private:
    struct Pending {
        Bytes payload;
        Instant first_sent;
        Instant last_sent;
        std::uint64_t timestamp_us;
        bool alone;  ///< none before it was still pending
        std::uint32_t retransmissions = 0;
    };

    std::uint64_t next_event_id_ = 1;
    std::uint64_t next_to_send_ = 1;
    std::map<std::uint64_t, Pending> pending_;  ///< by event id
    Instant patient_since_{};
};

}  // namespace quillomar::client
