#include "codec/encoder_settings.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace quillomar::codec {
namespace {

struct BaseRate {
    std::uint64_t pixels;
    std::uint32_t kbps;
};
/// Target bitrates at quality ratio 1, by number of pixels. Values in between are interpolated.
constexpr BaseRate kBaseRates[] = {
    {640 * 480, 400},    {800 * 600, 500},    {1024 * 768, 800},    {1280 * 720, 1000},  {1366 * 768, 1100},
    {1440 * 900, 1300},  {1600 * 900, 1500},  {1920 * 1080, 2073},  {2048 * 1080, 2200}, {2560 * 1440, 5000},
    {2880 * 1720, 6500}, {3840 * 2160, 7500}, {7680 * 4320, 12000},
};

/// Frames with at least this many pixels have a minimum bitrate. It grows with the frame size, up to
/// kMaxFloorKbps.
constexpr std::uint64_t kFloorPixels = 1280 * 720;
constexpr std::uint64_t kFloorKbps = 400;
constexpr std::uint64_t kMaxFloorKbps = 1600;

float normalized(float ratio) {
    return std::isfinite(ratio) ? std::clamp(ratio, 0.1F, 2.0F) : kInitialQualityRatio;
}

std::uint32_t min_quantizer(float ratio) {
    const float t = std::clamp((ratio - 0.5F) / (1.2F - 0.5F), 0.0F, 1.0F);
    return static_cast<std::uint32_t>(std::round(20.0F - 16.0F * t));
}

std::uint32_t max_quantizer(float ratio) {
    const float t = std::clamp(2.0F * (ratio - 1.0F), 0.0F, 1.0F);
    return static_cast<std::uint32_t>(std::round(42.0F - 7.0F * t));
}

std::uint32_t base_kbps(std::uint64_t pixels) {
    const auto* above =
        std::lower_bound(std::begin(kBaseRates), std::end(kBaseRates), pixels,
                         [](const BaseRate& rate, std::uint64_t p) { return rate.pixels < p; });
    if (above == std::begin(kBaseRates)) return above->kbps;
    if (above == std::end(kBaseRates)) return std::prev(above)->kbps;
    const BaseRate& below = *std::prev(above);
    const double part =
        static_cast<double>(pixels - below.pixels) / static_cast<double>(above->pixels - below.pixels);
    return static_cast<std::uint32_t>(std::round(below.kbps + (above->kbps - below.kbps) * part));
}

std::uint32_t min_kbps(std::uint64_t pixels) {
    if (pixels < kFloorPixels) return 1;
    const std::uint64_t floor = (pixels * kFloorKbps + kFloorPixels - 1) / kFloorPixels;
    return static_cast<std::uint32_t>(std::min(floor, kMaxFloorKbps));
}

}  // namespace

EncoderSettings encoder_settings_for(std::uint32_t width, std::uint32_t height, float quality_ratio) {
    const float ratio = normalized(quality_ratio);
    const std::uint64_t pixels = std::uint64_t{width} * height;
    const auto target = static_cast<std::uint32_t>(std::round(ratio * static_cast<float>(base_kbps(pixels))));
    return {.quality_milli = static_cast<std::uint32_t>(std::round(ratio * 1000.0F)),
            .target_bitrate_kbps = std::max(target, min_kbps(pixels)),
            .min_quantizer = min_quantizer(ratio),
            .max_quantizer = max_quantizer(ratio),
            .max_frame_bytes = 0};
}

Outcome<CodecError> check(const EncoderSettings& settings) {
    using codec_error::InvalidConfig;
    if (settings.target_bitrate_kbps == 0) return fail(InvalidConfig{"target_bitrate_kbps must be > 0"});
    if (settings.quality_milli < 100 || settings.quality_milli > 2000) {
        return fail(InvalidConfig{"quality_ratio out of range"});
    }
    if (settings.min_quantizer > 20 || settings.max_quantizer < 35 || settings.max_quantizer > 56) {
        return fail(InvalidConfig{"quantizer bounds out of range"});
    }
    return {};
}

}  // namespace quillomar::codec
