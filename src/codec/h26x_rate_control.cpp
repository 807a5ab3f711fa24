#include "codec/h26x_rate_control.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace quillomar::codec {
namespace {

/// Maximum size of a block at quantizer 0, reached by small text. If the blocks turn out to be smaller, the
/// next frames can use the rest.
constexpr double kBlockBytes = 400;
constexpr int kSharpeningStep = 3;
constexpr int kQuantizerRange = 10;
/// Maximum quantizer of a keyframe, and of a frame that changes the whole picture. It is higher than for
/// other frames, because the user sees an old picture, or none, until the frame arrives.
constexpr int kMaxPictureQuantizer = 49;
/// On a slow network, a frame with a large change may exceed the size limit by this factor.
constexpr int kLargeFrameFactor = 3;
/// Increasing the quantizer by this much halves the size of a picture full of text.
constexpr int kStepsToHalve = 8;
/// If the limit of the frame size is at most this (1 Mbit/s), encoding thoroughly takes less time than it
/// saves when sending. It ends above the second limit (4 Mbit/s), because changing it can take a keyframe.
constexpr std::uint32_t kThoroughFrameBytes = 12'500, kMaxThoroughFrameBytes = 50'000;
constexpr double kSizeTolerance = 1.1;
/// The settings contain quantizers for libvpx. For the same quality, they must be lower by this much here.
constexpr int kLibvpxQuantizerOffset = 19;
/// When the bitrate is used up, the maximum quantizer is raised by this much.
constexpr int kExtraQuantizerOverBudget = 5;
/// When the bitrate is used up, frames are skipped, unless the last one was smaller than the bytes per second
/// divided by this.
constexpr int kSmallFrame = 20;
/// A change is small if it covers less than 1/16 of the picture, and large if it covers more than 1/4.
constexpr std::size_t kSmallChange = 16, kLargeChange = 4;

}  // namespace

void H26xRateControl::set(const EncoderSettings& settings) {
    bytes_per_second_ = std::max(settings.target_bitrate_kbps, 1U) * 125.0;
    const double quality = settings.quality_milli / 1000.0;
    max_quantizer_ = std::clamp(static_cast<int>(std::round(35 - 9 * quality)), 19, 34);
    min_quantizer_ = max_quantizer_ - kQuantizerRange;
    max_quantizer_ =
        std::max(max_quantizer_, static_cast<int>(settings.max_quantizer) - kLibvpxQuantizerOffset);
    max_bytes_ =
        settings.max_frame_bytes > 0 ? settings.max_frame_bytes : std::numeric_limits<double>::infinity();
    thorough_ = max_bytes_ <= (thorough_ ? kMaxThoroughFrameBytes : kThoroughFrameBytes);
}

int H26xRateControl::affordable_quantizer() const {
    const double room =
        std::min(std::max(bytes_per_second_ - backlog_, bytes_per_second_ / 8) / 2, max_bytes_);
    const double cost = kBlockBytes * static_cast<double>(changed_);
    return static_cast<int>(std::ceil(6 * std::log2(std::max(cost / room, 1.0))));
}

std::optional<H26xRateControl::Plan> H26xRateControl::plan(std::int64_t now_ms, std::size_t changed_blocks,
                                                           Need need) {
    const double seconds = static_cast<double>(std::max<std::int64_t>(now_ms - now_ms_, 0)) / 1000;
    now_ms_ = now_ms;
    backlog_ = std::max(backlog_ - seconds * bytes_per_second_, 0.0);

    keyframe_ = need == Need::Keyframe;
    if (keyframe_) {
        changed_ = blocks_;
        return Plan{std::clamp(affordable_quantizer(), min_quantizer_, max_quantizer_)};
    }
    changed_ = std::min(changed_ + changed_blocks, blocks_);
    // A frame sharpens the whole picture, not only what has changed.
    const bool room_to_sharpen = backlog_ < bytes_per_second_ / 2;
    const int sharper = std::min(shown_quantizer_ - kSharpeningStep, max_quantizer_);
    const int min_quantizer_now = std::max(room_to_sharpen ? sharper : shown_quantizer_, min_quantizer_);
    const bool adds_something = changed_ > 0 || min_quantizer_now < shown_quantizer_;
    const bool affordable =
        backlog_ < bytes_per_second_ || static_cast<double>(last_bytes_) < bytes_per_second_ / kSmallFrame;
    if (need == Need::Optional && (!adds_something || !affordable)) return std::nullopt;
    // A coarse frame is better than a skipped one: the longer a moving picture isn't updated, the less of it
    // the encoder finds in the previous frame.
    int max_quantizer_now =
        backlog_ < bytes_per_second_ / 2 ? max_quantizer_ : max_quantizer_ + kExtraQuantizerOverBudget;
    const double changed_part = static_cast<double>(changed_) / static_cast<double>(blocks_);
    while (max_quantizer_now < kMaxPictureQuantizer &&
           bytes_of_picture(max_quantizer_now) * changed_part > kLargeFrameFactor * max_bytes_) {
        ++max_quantizer_now;
    }
    const int quantizer = std::max(std::min(affordable_quantizer(), max_quantizer_now), min_quantizer_now);
    Band band = next_band(quantizer);
    // All bands of a round must get the same quality, so a coarser frame only encodes what has changed.
    if (!band.whole() && quantizer > min_quantizer_now) band = {0, 0, shown_quantizer_};
    return Plan{quantizer, quantizer < shown_quantizer_, band};
}

bool H26xRateControl::can_afford_keyframe(std::size_t changed_blocks) const {
    return !thorough_ || kLargeChange * changed_blocks > blocks_ || shown_quantizer_ >= kMaxPictureQuantizer;
}

std::optional<H26xRateControl::Plan> H26xRateControl::plan_again(const Plan& plan, std::size_t bytes) const {
    const double too_large = static_cast<double>(bytes) / max_bytes_;
    if (!keyframe_ || too_large < kSizeTolerance || plan.quantizer >= kMaxPictureQuantizer)
        return std::nullopt;
    const int coarser = static_cast<int>(std::ceil(kStepsToHalve * std::log2(too_large)));
    return Plan{std::min(plan.quantizer + coarser, kMaxPictureQuantizer)};
}

/// Estimates the size of a picture full of text. The last large change may show that it is larger than the
/// general rule says.
double H26xRateControl::bytes_of_picture(int quantizer) const {
    const double finer = picture_quantizer_ - quantizer;
    return std::max(kBlockBytes * static_cast<double>(blocks_) * std::exp2(-quantizer / 6.0),
                    static_cast<double>(picture_bytes_) * std::exp2(finer / kStepsToHalve));
}

/// Estimates how many of these bytes the decoder doesn't have yet.
double H26xRateControl::bytes_to_sharpen(int quantizer) const {
    return bytes_of_picture(quantizer) * (1 - std::exp2((quantizer - shown_quantizer_) / 6.0));
}

H26xRateControl::Band H26xRateControl::next_band(int quantizer) const {
    if (quantizer >= shown_quantizer_) return {};
    const double height = max_bytes_ / (bytes_to_sharpen(quantizer) * band_cost_);
    if (height >= 1) return {};
    // Typed text that has already waited for one band must not wait for the next one.
    if (changed_ > 0 && sharpened_last_) return {0, 0, shown_quantizer_};
    return {sharpened_to_, std::min(sharpened_to_ + height, 1.0), shown_quantizer_};
}

void H26xRateControl::encoded(const Plan& plan, std::size_t bytes) {
    backlog_ += static_cast<double>(bytes);
    if (!keyframe_) last_bytes_ = bytes;
    const std::size_t changed = std::exchange(changed_, 0);
    const bool small_change = changed * kSmallChange < blocks_;
    if (kLargeChange * changed > blocks_) {
        picture_bytes_ = bytes * blocks_ / changed;
        picture_quantizer_ = plan.quantizer;
    }
    sharpened_last_ = !plan.band.whole() && !plan.band.empty();
    if (plan.band.empty()) {
        if (!small_change) sharpened_to_ = 0;
        return;
    }
    if (!plan.band.whole()) {
        sharpened_to_ = plan.band.bottom;
        const double expected = bytes_to_sharpen(plan.quantizer) * (plan.band.bottom - plan.band.top);
        band_cost_ = std::clamp(static_cast<double>(bytes) / expected, band_cost_ / 2, band_cost_ * 2);
        if (sharpened_to_ < 1) return;
    }
    band_cost_ = 1;
    // A small change may stay coarse until the next round of bands, but a new page must not.
    if (plan.quantizer != shown_quantizer_ || !small_change) sharpened_to_ = 0;
    shown_quantizer_ = plan.quantizer;
}

}  // namespace quillomar::codec
