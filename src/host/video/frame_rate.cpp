#include "host/video/frame_rate.h"

#include <cmath>
#include <utility>

namespace quillomar::host {
namespace {

constexpr std::uint32_t kStaticFps = 12;
constexpr std::uint32_t kFirstSecondFps = 30;
constexpr std::uint32_t kShortDelayMs = 50;
constexpr std::uint32_t kHopelessDelayMs = 2000;

std::uint32_t scaled_down(std::uint32_t fps, float divisor) {
    return std::clamp(static_cast<std::uint32_t>(std::lround(static_cast<float>(fps) / divisor)), 2U,
                      FrameRate::kMax);
}

}  // namespace

void FrameRate::tick(Instant now, const PathCondition& path, bool dynamic) {
    if (path.loss_permille >= PathCondition::kNoticeableLossPermille) fps_before_static_.reset();
    std::uint32_t fps = fps_;
    if (dynamic) {
        static_since_.reset();
        fps = std::max(fps, std::exchange(fps_before_static_, std::nullopt).value_or(0));
    }
    fps = std::clamp(fps, 10U, kMax);

    const auto delay = path.delay_ms;
    if (delay > kHopelessDelayMs) {
        fps_before_static_.reset();
        low_delay_streak_ = 0;
        fps_ = 2;
        return;
    }
    if (delay >= kShortDelayMs) {
        low_delay_streak_ = 0;
    } else if (delay) {
        const bool leap = ++low_delay_streak_ == 3;
        fps = std::min(fps + (leap ? 6 : 1), kMax);
        if (leap) low_delay_streak_ = 0;
    }
    const bool slow = delay > PathCondition::kLongDelayMs;
    if (slow) {
        const float divisor = static_cast<float>(*delay) / PathCondition::kLongDelayMs;
        fps = scaled_down(fps, divisor);
        if (fps_before_static_) fps_before_static_ = scaled_down(*fps_before_static_, divisor);
    }

    const bool clean = path.zero_loss_streak >= 5 && path.loss_permille == 0;
    if (dynamic && !slow) fps = std::max(fps, clean ? 30U : 15U);
    if (!dynamic) {
        if (!static_since_) static_since_ = now;
        if (now - *static_since_ >= 1s) {
            if (!fps_before_static_) fps_before_static_ = fps;
            fps = std::min(fps, kStaticFps);
        }
    }
    if (now - started_at_ < 1s) fps = std::min(fps, kFirstSecondFps);
    fps_ = std::min(fps, client_cap_.value_or(kMax));
}

}  // namespace quillomar::host
