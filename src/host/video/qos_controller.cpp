#include "host/video/qos_controller.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <numeric>
#include <utility>

#include "base/environment.h"

namespace quillomar::host {
namespace {

using codec::EncoderSettings;
using codec::kInitialQualityRatio;

constexpr Duration kJudgeInterval = 900ms;  // loss is judged once a second, however often it is reported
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

constexpr std::uint32_t kLongQueue_ms = 150;

/// On a slow road a picture comes coarse and soon rather than fine and late.
constexpr std::uint32_t kCoarsestQuantizer = 56;
constexpr std::uint32_t kSlowRoad_kbps = 6000;
constexpr Duration kFrameTime = 100ms;           // that one may take on the road
constexpr Duration kSharpeningTime = 60ms;       // a letter that is typed may have to wait for it
constexpr std::uint32_t kFirstPicture = 32'000;  // bytes; one full of text takes twice as many
constexpr std::uint32_t kMostForStill_kbps = 20'000;
constexpr std::uint32_t kTimesForScaled = 3;
constexpr std::uint64_t kFastRoad = 5'000'000;       // bytes a second
constexpr std::uint64_t kMostForVideo = 24'000'000;  // no encoder makes use of more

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
    : road_(now),
      started_at_(now),
      next_adjust_at_(now + kAdjustInterval),
      settings_(codec::encoder_settings_for(width, height, kInitialQualityRatio)),
      ratio_(kInitialQualityRatio),
      preset_max_(kInitialQualityRatio),
      ratio_floor_(ratio_floor) {
    rtt_window_.reserve(kRttWindow + 1);
}

std::optional<protocol::TestDelayBody> QosController::next_probe(Instant now, std::uint64_t sent_bytes,
                                                                 const Burst& burst) {
    sent_bytes_ = sent_bytes;
    if (now < road_.next_probe_at(sent_bytes, burst)) return std::nullopt;
    if (++probe_counter_ == 0) probe_counter_ = 1;
    road_.probe_sent(probe_counter_, sent_bytes, now, burst);
    return protocol::TestDelayBody{.probe_id = probe_counter_,
                                   .probe_sent_us = base::unix_time_us(),
                                   .bitrate_kbps = settings_.target_bitrate_kbps};
}

std::optional<std::uint32_t> QosController::on_probe_reply(const protocol::TestDelayBody& reply,
                                                           Instant now) {
    if (!reply.is_reply()) return std::nullopt;
    const std::uint32_t loss = std::min(reply.loss_permille, protocol::TestDelayBody::kMaxLossPermille);
    const auto round_trip = road_.answered(reply.probe_id, loss, now);
    if (!round_trip) return std::nullopt;
    rtt_window_.push_back(static_cast<std::uint32_t>(std::min<std::int64_t>(*round_trip / 1ms, UINT32_MAX)));
    if (rtt_window_.size() > kRttWindow) rtt_window_.erase(rtt_window_.begin());

    const auto delay = net_delay();
    if (now - judged_at_ < kJudgeInterval) return delay;
    judged_at_ = now;
    loss_permille_ = static_cast<std::uint16_t>(road_.loss_permille());
    if (loss_permille_ >= kNoticeableLoss) {
        zero_loss_streak_ = 0;
    } else if (zero_loss_streak_ < UINT32_MAX) {
        ++zero_loss_streak_;
    }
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
    const auto rtts = recent_rtts();
    if (rtts.empty()) return std::nullopt;
    const auto sum = std::accumulate(rtts.begin(), rtts.end(), std::uint64_t{0});
    const float mean = static_cast<float>(sum) / static_cast<float>(rtts.size());
    const auto least = static_cast<float>(road_.least_round_trip() / 1ms);
    return static_cast<std::uint32_t>(std::lround(std::max(mean - least, 0.0F)));
}

/// A probe that isn't answered for a second counts as that much delay.
std::optional<std::uint32_t> QosController::net_delay_until(Instant now) const {
    const auto delay = net_delay();
    const Duration overdue = road_.unanswered_for(now) - road_.least_round_trip();
    if (!delay || overdue < 1s) return delay;
    return std::max(*delay, static_cast<std::uint32_t>(overdue / 1ms));
}

std::optional<EncoderSettings> QosController::tick(Instant now, std::uint32_t width, std::uint32_t height,
                                                   bool dynamic) {
    adjust_fps(now, dynamic);
    if (now < next_adjust_at_) return std::nullopt;
    next_adjust_at_ = now + kAdjustInterval;
    return adjust_ratio(now, width, height);
}

void QosController::adjust_fps(Instant now, bool dynamic) {
    if (loss_permille_ >= kNoticeableLoss) fps_before_static_.reset();
    std::uint32_t fps = fps_;
    if (dynamic) {
        static_since_.reset();
        fps = std::max(fps, std::exchange(fps_before_static_, std::nullopt).value_or(0));
    }
    fps = std::clamp(fps, 10U, kMostFps);

    const auto delay = net_delay_until(now);
    const bool slow = delay > kLongQueue_ms;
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

EncoderSettings QosController::adjust_ratio(Instant now, std::uint32_t width, std::uint32_t height) {
    const auto delay = net_delay_until(now);
    float multiplier = 1.0F;
    if (delay >= 300U) {
        multiplier = 0.85F;
    } else if (delay >= kLongQueue_ms) {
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
        clean_link = zero_loss_streak_ >= 5 && *delay < kLongQueue_ms;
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

EncoderSettings QosController::encoder_settings(bool still, bool scaled) const {
    EncoderSettings settings = settings_;
    if (!road_.known()) {
        settings.max_quantizer = kCoarsestQuantizer;
        settings.max_frame_bytes = kFirstPicture;
        return settings;
    }
    // In coarse steps: the estimate never stands still, and not every change is worth telling the encoder.
    const std::uint64_t speed = std::min(road_.bytes_per_second(), kMostForVideo);
    const auto road_kbps = static_cast<std::uint32_t>((speed - speed % (std::bit_floor(speed) / 4)) / 125);
    const std::uint32_t for_video_kbps = road_kbps * 7 / 10;
    if (scaled) settings.target_bitrate_kbps *= kTimesForScaled;
    settings.target_bitrate_kbps = std::min(settings.target_bitrate_kbps, for_video_kbps);
    if (still) {
        settings.target_bitrate_kbps =
            std::max(settings.target_bitrate_kbps, std::min(for_video_kbps, kMostForStill_kbps));
    }
    if (road_kbps < kSlowRoad_kbps) settings.max_quantizer = kCoarsestQuantizer;
    settings.max_frame_bytes =
        road_kbps * static_cast<std::uint32_t>((still ? kSharpeningTime : kFrameTime) / 1ms) / 8;
    return settings;
}

void QosController::change_road(Instant now, std::uint64_t sent_bytes) {
    road_ = RoadEstimate(now, sent_bytes);
    sent_bytes_ = sent_bytes;
    rtt_window_.clear();
    loss_permille_ = 0;
    zero_loss_streak_ = 0;
    low_delay_streak_ = 0;
}

void QosController::set_client_fps_cap(std::uint32_t cap) {
    client_fps_cap_ = std::max(cap, 1U);
    fps_ = std::min(fps_, *client_fps_cap_);
}

FileAllowance QosController::file_allowance(Instant now) const {
    constexpr FileAllowance kNone{0, 0}, kSmall{16'384, 65'536}, kUsual{32'768, 131'072},
        kLarge{65'536, 262'144};

    // A long road or a still desktop is no congestion: only what comes on top of the usual round trip counts.
    const Duration probe_age = road_.unanswered_for(now);
    if (net_delay() >= 80U || loss_permille_ >= kHeavyLoss || probe_age - road_.least_round_trip() >= 250ms) {
        return kNone;
    }
    const std::uint32_t highest_rtt = rtt_window_.empty() ? 0 : *std::ranges::max_element(rtt_window_);
    FileAllowance allowance = kUsual;
    if (now - started_at_ < 2s || fps_ < 42 || highest_rtt >= 80) {
        allowance = kSmall;
    } else if (fps_ >= 54 && highest_rtt < 40 && probe_age < 120ms) {
        allowance = kLarge;
    }
    if (road_.bytes_per_second() < kFastRoad) allowance.road_bytes_per_second = road_.pace();
    return allowance;
}

std::string QosController::inputs_text(bool dynamic) const {
    std::optional<std::int64_t> lowest;
    if (!rtt_window_.empty()) lowest = road_.least_round_trip() / 1ms;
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
