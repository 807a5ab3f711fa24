#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "host/link/road_estimate.h"
#include "protocol/control/test_delay.h"

namespace quillomar::host {

/// How the road fares now.
struct RoadCondition {
    static constexpr std::uint32_t kLongDelay_ms = 150;
    static constexpr std::uint32_t kNoticeableLoss = 3;  // in thousandths

    /// On top of the best round trip; nothing before the first answer.
    std::optional<std::uint32_t> delay_ms;
    std::uint32_t loss_permille;
    std::uint32_t zero_loss_streak;  ///< in seconds
};

/// Probes the road to the controller, and judges it by the answers.
class RoadWatch {
 public:
    explicit RoadWatch(Instant now, std::uint64_t sent_bytes = 0)
        : road_(now, sent_bytes), sent_bytes_(sent_bytes) {}

    /// The number of a probe to send: once a second, and more often while the session sends much.
    std::optional<std::uint64_t> next_probe(Instant now, std::uint64_t sent_bytes, const Burst& burst);
    Instant due() const { return road_.next_probe_at(sent_bytes_); }

    struct Answer {
        std::uint32_t delay_ms;
        bool judged;  ///< it changes what condition() says of the loss
    };
    /// Nothing when it answers no probe.
    std::optional<Answer> take_reply(const protocol::TestDelayBody& reply, Instant now);
    /// The session goes on by another road, of which nothing is known yet.
    void change_road(Instant now, std::uint64_t sent_bytes);

    RoadCondition condition(Instant now) const;
    const RoadEstimate& road() const { return road_; }
    std::uint32_t highest_rtt_ms() const;
    /// For the log.
    std::string text() const;

 private:
    std::span<const std::uint32_t> recent_rtts() const;
    std::optional<std::uint32_t> net_delay() const;

    RoadEstimate road_;
    std::uint64_t sent_bytes_;
    std::uint64_t probe_counter_ = 0;
    std::vector<std::uint32_t> rtt_window_;  ///< milliseconds, the newest last
    Instant judged_at_{};                    ///< when an answer counted for the streak the last time
    std::uint32_t loss_permille_ = 0;
    std::uint32_t zero_loss_streak_ = 0;
};

}  // namespace quillomar::host
