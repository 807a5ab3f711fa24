#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"

namespace quillomar::host {

/// What the session has sent without a pause until now.
struct Burst {
    static constexpr std::uint64_t kLarge = 4000;  ///< so many bytes say something about the road's speed

    std::uint64_t bytes = 0;
    Instant began{};
};

/// What the road to the controller carries. Everything that a session sends keeps to it.
///
/// It is learned from probes, which the controller answers at once: a probe queues on the road behind all
/// that was sent before it. Each answer gives two bounds:
/// - The road carries at least what has come through since an earlier answer.
/// - When the queue has grown since then, it carries no more than that.
/// The estimate moves only as far as they make it. While there is no queue the session sends a little faster,
/// to see whether the road carries more; while there is one, slower, until it is gone.
class RoadEstimate {
 public:
    static constexpr std::uint64_t kFirstBytesPerSecond = 6'000'000;

    /// `sent_bytes`: by the session, until now.
    explicit RoadEstimate(Instant now, std::uint64_t sent_bytes = 0)
        : began_(now),
          first_bytes_(sent_bytes),
          probes_{{.sent_at = now, .sent_bytes = sent_bytes, .answered_at = now}} {}

    /// A probe leaves now, behind so many bytes that the session has sent; the last of them in a burst, or
    /// not.
    void probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now, const Burst& burst = {});
    /// When to send another one: soon while much is sent, and best at the end of a burst.
    Instant next_probe_at(std::uint64_t sent_bytes, const Burst& burst = {}) const;
    /// Takes the answer to a probe, however late, with the share of chunks that the controller missed since
    /// the answer before. Gives the round trip; nothing when there is no such probe.
    std::optional<Duration> answered(std::uint64_t id, std::uint32_t loss_permille, Instant now);

    /// What the road carries.
    std::uint64_t bytes_per_second() const { return bytes_per_second_; }
    /// How fast to send now.
    std::uint64_t pace() const;
    /// False until something has come through that was large enough to tell.
    bool known() const { return known_; }
    /// Returns true during the first second, when the packet loss isn't known yet.
    bool is_new(Instant now) const { return now - began_ < 1s + least_round_trip(); }
    /// How many bytes more may be under way now, so that none of them has to queue for long.
    std::uint64_t room(std::uint64_t sent_bytes, Instant now) const;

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
    struct Probe {
        std::uint64_t id = 0;
        Instant sent_at{};
        std::uint64_t sent_bytes = 0;  ///< before it
        Duration sending{};            ///< what it took to send them, without the pauses
        std::uint64_t under_way = 0;   ///< bytes that a slow network was still carrying when it left
        Burst burst{};                 ///< right before it
        std::optional<Instant> answered_at = {};
        Duration queue{};  ///< that it had to wait in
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

    void note_round_trip(Duration round_trip, Instant now);
    void note_loss(std::uint32_t permille, std::uint64_t bytes, Instant now);
    void learn_from(const Probe& probe);

    Instant began_;
    std::uint64_t first_bytes_;
    std::deque<Probe> probes_;  ///< the oldest first; it all begins as if one had just been answered
    Probe last_answered_ = probes_.front();
    std::deque<Loss> losses_;  ///< of the last second
    double usual_loss_ = 0;
    Lowest lowest_, lowest_before_;  ///< of this period and of the one before

    std::uint64_t bytes_per_second_ = kFirstBytesPerSecond;
    bool known_ = false;
    std::deque<std::uint64_t> upper_bounds_;  ///< the last few
};

}  // namespace quillomar::host
