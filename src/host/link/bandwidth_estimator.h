#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"

namespace quillomar::host {

/// Data that the session has sent without a pause.
struct Burst {
    /// Number of bytes that is enough to estimate the bandwidth.
    static constexpr std::uint64_t kLarge = 4000;

    std::uint64_t bytes = 0;
    Instant started_at{};
};

/// Estimates the bandwidth of the network path to the controller. The session limits its sending rate to it.
///
/// The estimate is based on probes, which the controller answers immediately. A probe queues in the network
/// behind everything that was sent before it, so each answer yields two bounds:
/// - Lower bound: the rate at which data has arrived since an earlier answer.
/// - Upper bound: the same rate, if the queue has grown since then. The path can't carry more in that case.
/// The estimate changes only as far as these bounds require. While there is no queue, the session sends
/// slightly faster than estimated, to find out whether the path can carry more. While there is a queue, it
/// sends more slowly until the queue is empty.
class BandwidthEstimator {
 public:
    static constexpr std::uint64_t kFirstBytesPerSecond = 6'000'000;

    /// `sent_bytes` is the number of bytes that the session has sent so far.
    explicit BandwidthEstimator(Instant now, std::uint64_t sent_bytes = 0)
        : started_at_(now),
          first_bytes_(sent_bytes),
          probes_{{.sent_at = now, .sent_bytes = sent_bytes, .answered_at = now}} {}

    /// Records a probe that is sent now, after `sent_bytes` bytes of the session. If they end with a burst,
    /// `burst` describes it.
    void probe_sent(std::uint64_t id, std::uint64_t sent_bytes, Instant now, const Burst& burst = {});
    /// Returns the time at which the next probe is due: soon if a lot of data is sent, and preferably at the
    /// end of a burst.
    Instant next_probe_at(std::uint64_t sent_bytes, const Burst& burst = {}) const;
    /// Handles the answer to a probe, even a late one. `loss_permille` is the share of chunks that the
    /// controller has missed since its previous answer. Returns the round trip time, or std::nullopt if there
    /// is no such probe.
    std::optional<Duration> answered(std::uint64_t id, std::uint32_t loss_permille, Instant now);

    /// Returns the estimated bandwidth.
    std::uint64_t bytes_per_second() const { return bytes_per_second_; }
    /// Returns the rate at which the session should send now, in bytes per second.
    std::uint64_t pace() const;
    /// Returns false until an answer has covered enough data for an estimate.
    bool known() const { return known_; }
    /// Returns true during the first second, when the packet loss isn't known yet.
    bool is_new(Instant now) const { return now - started_at_ < 1s + min_round_trip(); }
    /// Returns how many more bytes can be sent now without queueing for long.
    std::uint64_t available_bytes(std::uint64_t sent_bytes, Instant now) const;
    /// Returns true if the bandwidth isn't known yet, but enough was sent for the next answer to determine
    /// it.
    bool measuring(std::uint64_t sent_bytes, Instant now) const;

    /// Returns the round trip time without queueing delay.
    Duration min_round_trip() const;
    /// Returns the current queueing delay. An unanswered probe is assumed to be still in the queue.
    Duration queueing_delay(Instant now) const;
    /// Returns how long the oldest unanswered probe has been in flight. Ignores probes that are older than
    /// the last answered one.
    Duration unanswered_for(Instant now) const;
    /// Returns the packet loss of the last second, in thousandths.
    std::uint32_t loss_permille() const;
    /// Returns the share of packets that this path usually loses.
    double usual_loss() const { return usual_loss_; }

 private:
    struct Probe {
        std::uint64_t id = 0;
        Instant sent_at{};
        std::uint64_t sent_bytes = 0;  ///< bytes that the session had sent before the probe
        Duration sending_time{};       ///< total time that it took to send them, without pauses
        /// number of bytes that a slow network would still have been carrying then
        std::uint64_t in_flight = 0;
        Burst burst{};  ///< burst that ended with the probe
        std::optional<Instant> answered_at = {};
        Duration queue_delay{};
    };
    struct Loss {
        Instant at;
        std::uint64_t bytes;
        std::uint32_t permille;
    };
    struct MinRoundTrip {
        Instant since{};
        Duration round_trip = Duration::max();
    };

    std::uint64_t in_flight(std::uint64_t sent_bytes, Instant now) const;
    void record_round_trip(Duration round_trip, Instant now);
    void record_loss(std::uint32_t permille, std::uint64_t bytes, Instant now);
    void update_estimate(const Probe& probe);

    Instant started_at_;
    std::uint64_t first_bytes_;
    /// oldest first; the first one stands for the start and is treated as answered
    std::deque<Probe> probes_;
    Probe last_answered_ = probes_.front();
    std::deque<Loss> losses_;  ///< reported in the last second
    Duration usual_delay_{};   ///< average delay of the answers, in addition to the minimum round trip
    double usual_loss_ = 0;
    MinRoundTrip current_minimum_, previous_minimum_;  ///< minima of this period and of the previous one

    std::uint64_t bytes_per_second_ = kFirstBytesPerSecond;
    bool known_ = false;
    std::deque<std::uint64_t> upper_bounds_;  ///< results of the last answers
};

}  // namespace quillomar::host
