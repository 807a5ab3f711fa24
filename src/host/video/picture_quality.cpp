#include "host/video/picture_quality.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace quillomar::host {
namespace {

using codec::EncoderSettings;
using codec::kInitialQualityRatio;

constexpr Duration kAdjustInterval = 3s;
constexpr std::uint32_t kHarmfulLossPermille = 21;
constexpr std::uint32_t kMaxBitrateStepKbps = 750;
constexpr float kIncrease = 1.05F;

/// On a slow network, a coarse picture that arrives soon is better than a sharp one that arrives late.
constexpr std::uint32_t kCoarsestQuantizer = 56;
constexpr std::uint32_t kLowBandwidthKbps = 6000;
constexpr Duration kMaxFrameTime = 100ms;           // maximum sending time of a video frame
constexpr Duration kSharpeningTime = 60ms;          // shorter, because typed text may have to wait for it
constexpr std::uint32_t kFirstFrameBytes = 32'000;  // the parity data adds another 50%
constexpr std::uint32_t kMaxForStillKbps = 20'000;
constexpr std::uint32_t kScaledBitrateFactor = 3;
constexpr std::uint64_t kMaxVideoBytesPerSecond = 24'000'000;  // encoders don't use more

EncoderSettings settings_for(codec::Size size, float ratio) {
    return codec::encoder_settings_for(size.width, size.height, ratio);
}

float delay_multiplier(const PathCondition& path) {
    if (path.delay_ms >= 300U) return 0.85F;
    if (path.delay_ms >= PathCondition::kLongDelayMs) return 0.9F;
    return path.delay_ms && *path.delay_ms < 50 && path.zero_loss_streak >= 3 ? kIncrease : 1.0F;
}

float loss_multiplier(std::uint32_t loss_permille) {
    if (loss_permille < PathCondition::kNoticeableLossPermille) return kIncrease;
    if (loss_permille < kHarmfulLossPermille) return 1.0F;
    if (loss_permille <= 100) return 0.85F;
    return loss_permille <= 300 ? 0.7F : 0.5F;
}

/// Returns true if the network permits the usual quality.
bool is_clean(const PathCondition& path) {
    if (path.loss_permille >= PathCondition::kNoticeableLossPermille) return false;
    return !path.delay_ms || (path.zero_loss_streak >= 5 && *path.delay_ms < PathCondition::kLongDelayMs);
}

}  // namespace

PictureQuality::PictureQuality(codec::Size size, Instant now, float ratio_floor)
    : settings_(settings_for(size, kInitialQualityRatio)),
      ratio_floor_(ratio_floor),
      next_adjust_at_(now + kAdjustInterval) {}

std::optional<EncoderSettings> PictureQuality::tick(Instant now, const PathCondition& path, codec::Size size,
                                                    std::uint32_t fps) {
    if (now < next_adjust_at_) return std::nullopt;
    next_adjust_at_ = now + kAdjustInterval;

    const float multiplier = std::min(delay_multiplier(path), loss_multiplier(path.loss_permille));
    const bool clean = is_clean(path);
    float ratio = std::clamp(ratio_ * multiplier, kMinRatio, preset_max_);
    if (clean) ratio = std::max(ratio, std::min(preset_max_, kInitialQualityRatio));
    EncoderSettings settings = settings_for(size, ratio);
    if (ratio > ratio_ && ratio_ > kMinRatio) {
        settings.target_bitrate_kbps =
            std::min(settings.target_bitrate_kbps, settings_.target_bitrate_kbps + kMaxBitrateStepKbps);
    }
    ratio_ = ratio;
    settings_ = settings;
    fmt::print(stderr,
               "    [qos] tick ratio={:.2f} target_bitrate_kbps={} consecutive_zero_loss={} net_delay_ms={} "
               "latest_loss_permille={} multiplier={:.2f} preset_min={:.2f} preset_max={:.2f} "
               "clean_link_floor_applied={} fps={}\n",
               ratio_, settings_.target_bitrate_kbps, path.zero_loss_streak,
               path.delay_ms ? std::to_string(*path.delay_ms) : "None", path.loss_permille, multiplier,
               kMinRatio, preset_max_, clean, fps);
    return settings_;
}

EncoderSettings PictureQuality::set_target_ratio(codec::Size size, float ratio) {
    // std::fmax() ignores a NaN.
    const float target = std::fmax(ratio_floor_, std::clamp(ratio, kMinRatio, kMaxRatio));
    restart_from(target, settings_for(size, target));
    return settings_;
}

void PictureQuality::restart_from(float ratio, const EncoderSettings& settings) {
    ratio_ = preset_max_ = std::clamp(ratio, kMinRatio, kMaxRatio);
    settings_ = settings;
}

EncoderSettings PictureQuality::limited_settings(const BandwidthEstimator& bandwidth, bool still,
                                                 bool scaled) const {
    EncoderSettings settings = settings_;
    if (!bandwidth.known()) {
        settings.max_quantizer = kCoarsestQuantizer;
        settings.max_frame_bytes = kFirstFrameBytes;
        return settings;
    }
    // Rounded, because the estimate changes all the time, and small changes aren't worth new encoder
    // settings.
    const std::uint64_t speed = std::min(bandwidth.bytes_per_second(), kMaxVideoBytesPerSecond);
    const std::uint64_t step = std::bit_floor(speed) / 4;
    const auto bandwidth_kbps = static_cast<std::uint32_t>((speed & ~(step - 1)) / 125);
    std::uint32_t wanted_kbps = settings.target_bitrate_kbps * (scaled ? kScaledBitrateFactor : 1);
    if (still) wanted_kbps = std::max(wanted_kbps, kMaxForStillKbps);
    settings.target_bitrate_kbps = std::min(wanted_kbps, bandwidth_kbps * 7 / 10);
    settings.full_bitrate_kbps = std::min(wanted_kbps, bandwidth_kbps * 11 / 10);
    if (bandwidth_kbps < kLowBandwidthKbps) settings.max_quantizer = kCoarsestQuantizer;
    settings.max_frame_bytes =
        bandwidth_kbps * static_cast<std::uint32_t>((still ? kSharpeningTime : kMaxFrameTime) / 1ms) / 8;
    return settings;
}

}  // namespace quillomar::host
