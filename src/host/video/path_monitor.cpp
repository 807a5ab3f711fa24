#include "host/video/path_monitor.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace quillomar::host {
namespace {

/// Packet loss is evaluated once per second, even if it is reported more often.
constexpr Duration kLossInterval = 900ms;
constexpr std::size_t kRttWindow = 60;
constexpr std::size_t kRecentRtts = 2;

}  // namespace

std::optional<std::uint64_t> PathMonitor::next_probe(Instant now, std::uint64_t sent_bytes,
                                                     const Burst& burst) {
    sent_bytes_ = sent_bytes;
    if (now < bandwidth_.next_probe_at(sent_bytes, burst)) return std::nullopt;
    if (++probe_counter_ == 0) probe_counter_ = 1;
    bandwidth_.probe_sent(probe_counter_, sent_bytes, now, burst);
    return probe_counter_;
}

std::optional<PathMonitor::Answer> PathMonitor::on_reply(const protocol::TestDelayBody& reply, Instant now) {
    if (!reply.is_reply()) return std::nullopt;
    const std::uint32_t loss = std::min(reply.loss_permille, protocol::TestDelayBody::kMaxLossPermille);
    const auto round_trip = bandwidth_.answered(reply.probe_id, loss, now);
    if (!round_trip) return std::nullopt;
    rtt_window_ms_.push_back(
        static_cast<std::uint32_t>(std::min<std::int64_t>(*round_trip / 1ms, UINT32_MAX)));
    if (rtt_window_ms_.size() > kRttWindow) rtt_window_ms_.erase(rtt_window_ms_.begin());

    const bool loss_updated = now - loss_updated_at_ >= kLossInterval;
    if (loss_updated) {
        loss_updated_at_ = now;
        loss_permille_ = bandwidth_.loss_permille();
        const bool clean = loss_permille_ < PathCondition::kNoticeableLossPermille;
        zero_loss_streak_ = clean ? zero_loss_streak_ + 1 : 0;
    }
    return Answer{*net_delay(), loss_updated};
}

void PathMonitor::reset_path(Instant now, std::uint64_t sent_bytes) {
    bandwidth_ = BandwidthEstimator(now, sent_bytes);
    sent_bytes_ = sent_bytes;
    rtt_window_ms_.clear();
    loss_permille_ = 0;
    zero_loss_streak_ = 0;
}

/// If a probe has been overdue for at least a second, that time counts as delay.
PathCondition PathMonitor::condition(Instant now) const {
    auto delay = net_delay();
    const Duration overdue = bandwidth_.unanswered_for(now) - bandwidth_.min_round_trip();
    if (delay && overdue >= 1s) delay = std::max(*delay, static_cast<std::uint32_t>(overdue / 1ms));
    return {delay, loss_permille_, zero_loss_streak_};
}

std::uint32_t PathMonitor::max_rtt_ms() const {
    return rtt_window_ms_.empty() ? 0 : *std::ranges::max_element(rtt_window_ms_);
}

std::span<const std::uint32_t> PathMonitor::recent_rtts() const {
    return std::span(rtt_window_ms_).last(std::min(rtt_window_ms_.size(), kRecentRtts));
}

std::optional<std::uint32_t> PathMonitor::net_delay() const {
    const auto rtts = recent_rtts();
    if (rtts.empty()) return std::nullopt;
    const auto sum = std::accumulate(rtts.begin(), rtts.end(), std::uint64_t{0});
    const float mean = static_cast<float>(sum) / static_cast<float>(rtts.size());
    const auto min = static_cast<float>(bandwidth_.min_round_trip() / 1ms);
    return static_cast<std::uint32_t>(std::lround(std::max(mean - min, 0.0F)));
}

std::string PathMonitor::text() const {
    std::optional<std::int64_t> lowest;
    if (!rtt_window_ms_.empty()) lowest = bandwidth_.min_round_trip() / 1ms;
    return fmt::format("net_delay_ms={} last_rtts_ms={} min_rtt_ms={} loss_permille={} zero_loss_streak={}",
                       base::debug(net_delay()), base::debug(recent_rtts()), base::debug(lowest),
                       loss_permille_, zero_loss_streak_);
}

}  // namespace quillomar::host
