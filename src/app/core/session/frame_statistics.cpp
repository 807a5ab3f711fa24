#include "app/core/session/frame_statistics.h"

#include <fmt/format.h>

namespace quillomar::app {
namespace {

constexpr Duration kLogWindow = 5s;

std::string format_frame_statistics(const FrameRates& rates, std::string_view path,
                                    const bridge::VideoReceiveStats& stats) {
    return fmt::format(
        "frames/s over {:.1f}s: received={:.1f} decoded={:.1f} to_display={:.1f} superseded={:.1f} drop_key_wait={:.1f} drop_queue_full={:.1f} · codec={} {}x{} decode_us={} rx_kbps={:.0f} nack={} incomplete={} gap_held={} gap_gave_up={} late={} decoder_issues={} path={}",
        rates.seconds, rates.received_fps, rates.decode_fps, rates.to_display_fps,
        rates.superseded_per_second, rates.key_wait_drops_per_second, rates.queue_full_drops_per_second,
        stats.codec, stats.width, stats.height, stats.decoder_total_us, stats.rx_kbps, stats.repair_messages,
        stats.frames_incomplete, stats.gaps_held, stats.gaps_gave_up, stats.frames_late, stats.decoder_issues,
        path);
}

}  // namespace

std::optional<FrameRates> frame_rates_between(const bridge::VideoReceiveStats& older, Instant older_time,
                                              const bridge::VideoReceiveStats& newer, Instant newer_time) {
    using Stats = bridge::VideoReceiveStats;
    FrameRates rates{.seconds = std::chrono::duration<double>(newer_time - older_time).count()};
    if (rates.seconds <= 0) return std::nullopt;
    const std::pair<std::int64_t Stats::*, double FrameRates::*> counters[] = {
        {&Stats::frames_received, &FrameRates::received_fps},
        {&Stats::frames_decoded, &FrameRates::decode_fps},
        {&Stats::frames_to_display, &FrameRates::to_display_fps},
        {&Stats::frames_superseded, &FrameRates::superseded_per_second},
        {&Stats::drops_key_wait, &FrameRates::key_wait_drops_per_second},
        {&Stats::drops_queue_full, &FrameRates::queue_full_drops_per_second},
    };
    for (const auto& [counter, rate] : counters) {
        if (newer.*counter < older.*counter) return std::nullopt;
        rates.*rate = static_cast<double>(newer.*counter - older.*counter) / rates.seconds;
    }
    return rates;
}

std::optional<FrameRates> FrameStatisticsSampler::sample_frame_statistics(
    const bridge::VideoReceiveStats& stats, Instant now, std::string_view path) {
    const auto since = [&](const std::optional<Sample>& sample) {
        return sample ? frame_rates_between(sample->stats, sample->time, stats, now) : std::nullopt;
    };
    const auto latest = since(previous_);
    previous_ = {stats, now};

    if (stats.decoder_issues > last_issues_)
        warn_(fmt::format("decoder issue #{}: {}", stats.decoder_issues, stats.decoder_issue));
    last_issues_ = stats.decoder_issues;

    if (window_start_ && now - window_start_->time < kLogWindow) return latest;
    const auto rates = since(window_start_);
    if (rates && (rates->received_fps > 0 || rates->to_display_fps > 0))
        info_(format_frame_statistics(*rates, path, stats));
    window_start_ = {stats, now};
    return latest;
}

}  // namespace quillomar::app
