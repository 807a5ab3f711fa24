#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"

namespace quillomar::host {

/// What the session has sent without a pause until now.
struct Burst {
    static constexpr std::uint64_t kLarge = 16'000;  ///< so many bytes say something about the road's speed

    std::uint64_t bytes = 0;
    Instant began{};
};

/// What the road to the controller carries. Everything that a session sends keeps to it.
///
/// It is learned from probes, which the controller answers at once: a probe queues on the road behind all
/// that was sent before it, so its answer tells how long the queue is, and two answers how fast it moves.
class RoadEstimate {
 public:
    static constexpr std::uint64_t kFirstBytesPerSecond = 6'000'000;

    /// `sent_bytes`: by the session, until now.
    explicit RoadEstimate(Instant now, std::uint64_t sent_bytes = 0)
        : confirmed_bytes_(sent_bytes), lowered_at_(now) {}

    /// A probe leaves now, behind so many bytes that the session has sent; the last of them in a burst, or
    /// not.
    void probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now, const Burst& burst = {});
    /// When to send another one: soon while much is sent, and best at the end of a burst.
    Instant next_probe_at(std::uint64_t sent_bytes, const Burst& burst = {}) const;
    /// Takes the answer to a probe, however late, with the share of chunks that the controller missed since
    /// the answer before. Gives the round trip; nothing when there is no such probe.
    std::optional<Duration> answered(std::uint64_t id, std::uint32_t loss_permille, Instant now);

    /// How fast to send.
    std::uint64_t bytes_per_second() const { return bytes_per_second_; }
    /// False until something has come through that was large enough to tell.
    bool known() const { return known_; }
    /// How many bytes more may be under way now, so that none of them has to queue for longer than this.
    std::uint64_t room(std::uint64_t sent_bytes, Instant now, Duration queue = kUsualQueue) const;

    /// What a packet and its answer take at best.
    Duration least_round_trip() const;
    /// What it takes on top of that now, as far as is known: a probe that isn't answered queues still.
    Duration queueing(Instant now) const;
    /// For how long the oldest probe has been without an answer, of those after the last one that has one.
    Duration unanswered_for(Instant now) const;
    /// Over the last second.
    std::uint32_t loss_permille() const;
    /// The share of packets that gets lost here again and again.
    double usual_loss() const { return usual_loss_; }

 private:
    static constexpr Duration kUsualQueue = 100ms;

    struct Probe {
        std::uint64_t id;
        Instant sent_at;
        std::uint64_t sent_bytes;       ///< before it
        std::uint64_t confirmed_bytes;  ///< of those, what was known to have left the road by then
        Burst burst;                    ///< right before it
        std::optional<Instant> answered_at = {};
    };
    struct Loss {
        Instant at;
        std::uint64_t bytes;
        std::uint32_t permille;
    };
    struct Lowest {
        Instant since{};
        Duration round_trip = Duration::max();
    };
    /// What the answers up to now tell of the queue.
    struct Queue {
        Duration now{}, before{}, before_that{};
        /// How much it differs from one answer to the next by chance.
        Duration wobble{};

        void note(Duration queue);
        Duration shortest() const { return std::min(now, before); }
        Duration longest() const { return std::max({now, before, before_that}); }
    };

    void note_round_trip(Duration round_trip, Instant now);
    std::optional<std::uint64_t> most_that_passed(const Probe& probe) const;
    std::uint64_t throughput(const Probe& probe, Duration measured) const;
    bool tells(const Burst& burst) const;
    bool keeps_up_with(const Burst& burst, Instant passed_at) const;
    Duration shortest_queue_since(Instant start) const;

    void adapt(const Probe& probe, std::uint64_t sent_since, Duration since);
    void begin(const Probe& probe);
    void make_room(const Probe& probe);
    void give_way(const Probe& probe, std::uint64_t bytes_per_second);
    void grow(const Probe& probe, Duration since, bool among_others);
    void lower_to(std::uint64_t bytes_per_second, Instant now);
    std::uint32_t loss_permille_since(Instant start) const;

    std::deque<Probe> probes_;  ///< the oldest first
    std::deque<Loss> losses_;
    Lowest lowest_, lowest_before_;  ///< of this period and of the one before
    std::uint64_t confirmed_bytes_;  ///< that have left the road
    Instant newest_answered_sent_at_{};
    Queue queue_;
    double usual_loss_ = 0;

    std::uint64_t bytes_per_second_ = kFirstBytesPerSecond;
    bool known_ = false;
    Instant lowered_at_;
    std::uint64_t last_limit_ = 0;  ///< what the road carried when it was full the last time
    int steps_beyond_limit_ = 0;
    std::uint64_t largest_flight_ = 0;  ///< that has come through

    std::optional<Instant> full_since_ = {};  ///< while there is a queue
    std::uint64_t speed_before_full_ = 0;
    Instant others_until_{};  ///< for so long others are taken to fill the queue
};

}  // namespace quillomar::host
