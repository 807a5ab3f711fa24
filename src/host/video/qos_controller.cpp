#include "host/video/qos_controller.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numeric>
#include <utility>

#include "base/environment.h"

namespace quillomar::host {
namespace {

using codec::EncoderSettings;
using codec::kInitialQualityRatio;

constexpr Duration kProbeInterval = 1s;
constexpr Duration kAdjustInterval = 3s;
constexpr std::size_t kRttWindow = 60;
constexpr std::size_t kRecentRtts = 2;

constexpr std::uint32_t kMostFps = QosController::kMostFps;
constexpr std::uint32_t kStaticFps = 12;
constexpr std::uint32_t kFirstSecondFps = 30;

constexpr std::uint32_t kNoticeableLoss = 3;  // in thousandths
constexpr std::uint32_t kHarmfulLoss = 21;
constexpr std::uint32_t kHeavyLoss = 101;
constexpr std::uint32_t kMostBitrateStep_kbps = 750;

float loss_multiplier(std::uint32_t loss_permille) {
    if (loss_permille < kHeavyLoss) return 0.85F;
    return loss_permille <= 300 ? 0.7F : 0.5F;
}

std::uint32_t scaled_down(std::uint32_t fps, float divisor) {
    return std::clamp(static_cast<std::uint32_t>(std::lround(static_cast<float>(fps) / divisor)), 2U,
                      kMostFps);
}

}  // namespace

QosController::QosController(std::uint32_t width, std::uint32_t height, Instant now, float ratio_floor)
    : started_at_(now),
      next_probe_at_(now),
      next_adjust_at_(now + kAdjustInterval),
      settings_(codec::encoder_settings_for(width, height, kInitialQualityRatio)),
      ratio_(kInitialQualityRatio),
      preset_max_(kInitialQualityRatio),
      ratio_floor_(ratio_floor) {
    rtt_window_.reserve(kRttWindow + 1);
}

std::optional<protocol::TestDelayBody> QosController::next_probe(Instant now) {
    if (now < next_probe_at_) return std::nullopt;
    next_probe_at_ = now + kProbeInterval;
    if (++probe_counter_ == 0) probe_counter_ = 1;
    pending_probe_ = {probe_counter_, now};
    return protocol::TestDelayBody{.probe_id = probe_counter_,
                                   .probe_sent_us = base::unix_time_us(),
                                   .bitrate_kbps = settings_.target_bitrate_kbps};
}

std::optional<std::uint32_t> QosController::on_probe_reply(const protocol::TestDelayBody& reply,
                                                           Instant now) {
    if (!reply.is_reply() || !pending_probe_ || reply.probe_id != pending_probe_->id) return std::nullopt;
    const Duration elapsed = std::max(now - pending_probe_->sent_at, Duration::zero());
    const auto rtt = static_cast<std::uint32_t>(std::min<std::int64_t>(elapsed / 1ms, UINT32_MAX));
    pending_probe_.reset();

    loss_permille_ = std::min(reply.loss_permille, protocol::TestDelayBody::kMaxLossPermille);
    if (loss_permille_ >= kNoticeableLoss) {
        zero_loss_streak_ = 0;
    } else if (zero_loss_streak_ < UINT32_MAX) {
        ++zero_loss_streak_;
    }

    rtt_window_.push_back(rtt);
    if (rtt_window_.size() > kRttWindow) rtt_window_.erase(rtt_window_.begin());
    const auto lowest = static_cast<float>(*std::ranges::min_element(rtt_window_));
    rtt_baseline_ = 0.5F * lowest + 0.5F * std::min(rtt_baseline_.value_or(lowest), static_cast<float>(rtt));

    const auto delay = net_delay();
    fmt::print(stderr,
               "    [qos] probe_bitrate={}kbps net_delay={}ms loss_permille={} zero_loss={} ratio={:.2f} "
               "bitrate={}kbps fps={}\n",
               reply.bitrate_kbps, *delay, loss_permille_, zero_loss_streak_, ratio_,
               settings_.target_bitrate_kbps, fps_);
    return delay;
}

std::span<const std::uint32_t> QosController::recent_rtts() const {
    return std::span(rtt_window_).last(std::min(rtt_window_.size(), kRecentRtts));
}

/// Nothing before the first answer to a probe.
std::optional<std::uint32_t> QosController::net_delay() const {
    if (!rtt_baseline_) return std::nullopt;
    const auto rtts = recent_rtts();
    const auto sum = std::accumulate(rtts.begin(), rtts.end(), std::uint64_t{0});
    const float delay = static_cast<float>(sum) / static_cast<float>(rtts.size()) - *rtt_baseline_;
    return static_cast<std::uint32_t>(std::lround(std::max(delay, 0.0F)));
}

std::optional<EncoderSettings> QosController::tick(Instant now, std::uint32_t width, std::uint32_t height,
                                                   bool dynamic) {
    adjust_fps(now, dynamic);
    if (now < next_adjust_at_) return std::nullopt;
    next_adjust_at_ = now + kAdjustInterval;
    return adjust_ratio(width, height);
}

void QosController::adjust_fps(Instant now, bool dynamic) {
    if (loss_permille_ >= kNoticeableLoss) fps_before_static_.reset();
    std::uint32_t fps = fps_;
    if (dynamic) {
        static_since_.reset();
        fps = std::max(fps, std::exchange(fps_before_static_, std::nullopt).value_or(0));
    }
    fps = std::clamp(fps, 10U, kMostFps);

    const auto delay = net_delay();
    const bool slow = delay > 150U;
    if (delay > 2000U) {
        fps_before_static_.reset();
        low_delay_streak_ = 0;
        fps_ = 2;
        return;
    }
    if (!delay || *delay >= 50) {
        if (delay) low_delay_streak_ = 0;
    } else if (++low_delay_streak_ < 3) {
        fps = std::min(fps + 1, kMostFps);
    } else {
        fps = std::min(fps + 6, kMostFps);
        low_delay_streak_ = 0;
    }
    if (slow) {
        const float divisor = static_cast<float>(*delay) / 150;
        fps = scaled_down(fps, divisor);
        if (fps_before_static_) fps_before_static_ = scaled_down(*fps_before_static_, divisor);
    }

    if (dynamic && !slow) fps = std::max(fps, zero_loss_streak_ >= 5 && loss_permille_ == 0 ? 30U : 15U);
    if (!dynamic) {
        if (!static_since_) static_since_ = now;
        if (now - *static_since_ >= 1s) {
            if (!fps_before_static_) fps_before_static_ = fps;
            fps = std::min(fps, kStaticFps);
        }
    }
    if (now - started_at_ < 1s) fps = std::min(fps, kFirstSecondFps);
    if (client_fps_cap_) fps = std::min(fps, *client_fps_cap_);
    fps_ = fps;
}

EncoderSettings QosController::adjust_ratio(std::uint32_t width, std::uint32_t height) {
    const auto delay = net_delay();
    float multiplier = 1.0F;
    if (delay >= 300U) {
        multiplier = 0.85F;
    } else if (delay >= 150U) {
        multiplier = 0.9F;
    } else if (delay < 50U && delay && zero_loss_streak_ >= 3) {
        multiplier = 1.05F;
    }

    bool clean_link = false;
    if (loss_permille_ >= kHarmfulLoss) {
        multiplier = std::min(multiplier, loss_multiplier(loss_permille_));
    } else if (loss_permille_ >= kNoticeableLoss) {
        multiplier = std::min(multiplier, 1.0F);
    } else if (delay) {
        clean_link = zero_loss_streak_ >= 5;
    } else {
        clean_link = true;
        if (zero_loss_streak_ >= 3) multiplier = 1.1F;
    }

    float ratio = std::clamp(ratio_ * multiplier, preset_min_, preset_max_);
    if (clean_link) ratio = std::max(ratio, std::min(preset_max_, kInitialQualityRatio));
    EncoderSettings settings = codec::encoder_settings_for(width, height, ratio);
    if (ratio > ratio_ && ratio_ > preset_min_) {
        settings.target_bitrate_kbps =
            std::min(settings.target_bitrate_kbps, settings_.target_bitrate_kbps + kMostBitrateStep_kbps);
    }
    ratio_ = ratio;
    settings_ = settings;
    fmt::print(stderr,
               "    [qos] tick ratio={:.2f} target_bitrate_kbps={} consecutive_zero_loss={} net_delay_ms={} "
               "latest_loss_permille={} multiplier={:.2f} preset_min={:.2f} preset_max={:.2f} "
               "clean_link_floor_applied={} fps={}\n",
               ratio_, settings_.target_bitrate_kbps, zero_loss_streak_,
               delay ? std::to_string(*delay) : "None", loss_permille_, multiplier, preset_min_, preset_max_,
               clean_link, fps_);
    return settings_;
}

EncoderSettings QosController::set_target_ratio(std::uint32_t width, std::uint32_t height, float ratio) {
    // std::fmax takes the other value for one that is not a number.
    const float target = std::fmax(ratio_floor_, std::clamp(ratio, kLowestRatio, kHighestRatio));
    restart_from(target, codec::encoder_settings_for(width, height, target));
    return settings_;
}

void QosController::restart_from(float ratio, const EncoderSettings& settings) {
    ratio_ = std::clamp(ratio, kLowestRatio, kHighestRatio);
    preset_min_ = kLowestRatio;
    preset_max_ = ratio_;
    settings_ = settings;
}

void QosController::set_client_fps_cap(std::uint32_t cap) {
    client_fps_cap_ = std::max(cap, 1U);
    fps_ = std::min(fps_, *client_fps_cap_);
}

FileAllowance QosController::file_allowance(Instant now) const {
    constexpr FileAllowance kNone{0, 0}, kSmall{16'384, 65'536}, kUsual{32'768, 131'072},
        kLarge{65'536, 262'144};

    // A long road or a still desktop is no congestion: only what comes on top of the usual round trip counts.
    const Duration probe_age = pending_probe_ ? now - pending_probe_->sent_at : Duration::zero();
    const auto usual_rtt = std::chrono::milliseconds(std::lround(rtt_baseline_.value_or(0)));
    if (net_delay() >= 80U || loss_permille_ >= kHeavyLoss || probe_age - usual_rtt >= 250ms) return kNone;

    const std::uint32_t highest_rtt = rtt_window_.empty() ? 0 : *std::ranges::max_element(rtt_window_);
    if (now - started_at_ < 2s || fps_ < 42 || highest_rtt >= 80) return kSmall;
    return fps_ >= 54 && highest_rtt < 40 && probe_age < 120ms ? kLarge : kUsual;
}

std::string QosController::inputs_text(bool dynamic) const {
    std::optional<std::uint32_t> lowest;
    if (rtt_baseline_) lowest = static_cast<std::uint32_t>(std::lround(*rtt_baseline_));
    return fmt::format(
        "net_delay_ms={} last_rtts_ms={} min_rtt_ms={} loss_permille={} zero_loss_streak={} dynamic={}",
        base::debug(net_delay()), base::debug(recent_rtts()), base::debug(lowest), loss_permille_,
        zero_loss_streak_, dynamic);
}

float qos_ratio_floor() {
    const std::string text = base::environment("QUILLOMAR_QOS_RATIO_FLOOR").value_or("");
    float ratio = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), ratio);
    const bool usable = error == std::errc() && end == text.data() + text.size() &&
                        ratio >= QosController::kLowestRatio && ratio <= QosController::kHighestRatio;
    return usable ? ratio : QosController::kLowestRatio;
}

}  // namespace quillomar::host
