#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "host/link/bandwidth_estimator.h"
#include "protocol/control/test_delay.h"

namespace quillomar::host {

/// Current state of the network path to the controller.
struct PathCondition {
    static constexpr std::uint32_t kLongDelayMs = 150;
    static constexpr std::uint32_t kNoticeableLossPermille = 3;

    /// Current delay in addition to the minimum round trip. std::nullopt before the first answer.
    std::optional<std::uint32_t> delay_ms;
    std::uint32_t loss_permille;
    std::uint32_t zero_loss_streak;  ///< seconds without noticeable packet loss
};

/// Decides when to probe the network path to the controller, and evaluates the answers.
class PathMonitor {
 public:
    explicit PathMonitor(Instant now, std::uint64_t sent_bytes = 0)
        : bandwidth_(now, sent_bytes), sent_bytes_(sent_bytes) {}

    /// Returns the id of a new probe if one is due: once per second, or more often while the session sends a
    /// lot of data.
    std::optional<std::uint64_t> next_probe(Instant now, std::uint64_t sent_bytes, const Burst& burst);
    Instant next_due() const { return bandwidth_.next_probe_at(sent_bytes_); }

    struct Answer {
        std::uint32_t delay_ms;
        bool loss_updated;  ///< condition() has new values for the packet loss
    };
    /// Returns std::nullopt if the message isn't the answer to a probe.
    std::optional<Answer> on_reply(const protocol::TestDelayBody& reply, Instant now);
    /// Call this when the session continues over another network path. Discards the measurements of the old
    /// one.
    void reset_path(Instant now, std::uint64_t sent_bytes);

    PathCondition condition(Instant now) const;
    const BandwidthEstimator& bandwidth() const { return bandwidth_; }
    std::uint32_t max_rtt_ms() const;
    /// Returns the measurements for the log.
    std::string text() const;

 private:
    std::span<const std::uint32_t> recent_rtts() const;
    std::optional<std::uint32_t> net_delay() const;

    BandwidthEstimator bandwidth_;
    std::uint64_t sent_bytes_;
    std::uint64_t probe_counter_ = 0;
    std::vector<std::uint32_t> rtt_window_ms_;  ///< newest last
    Instant loss_updated_at_{};                 ///< time at which the packet loss was last evaluated
    std::uint32_t loss_permille_ = 0;
    std::uint32_t zero_loss_streak_ = 0;
};

}  // namespace quillomar::host
