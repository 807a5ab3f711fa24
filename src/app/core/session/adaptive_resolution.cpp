#include "app/core/session/adaptive_resolution.h"

#include <algorithm>
#include <cmath>

namespace quillomar::app {
namespace {

constexpr int kMinSide = 360, kMinAutomaticSide = 1280, kMaxSide = 7680;
constexpr double kSignificant = 0.05;  // smaller changes don't justify restarting the stream

bool is_significant_resolution_change(int current, int target) {
    return std::abs(target - current) >= kSignificant * current && target != current;
}

}  // namespace

std::optional<int> max_dimension_for(QSizeF size, double pixel_ratio) {
    const double longer = std::max(size.width(), size.height()) * pixel_ratio;
    if (!std::isfinite(longer) || longer <= 0) return std::nullopt;
    constexpr double kRoundingError = 0.000001;
    const int whole = static_cast<int>(std::ceil(std::min(longer, 1e6) - kRoundingError));
    return whole + whole % 2;
}

QSizeF first_picture_size(QSizeF view, double pixel_ratio) {
    const auto longer = max_dimension_for(view, pixel_ratio);
    if (!longer) return {};
    const double side = std::max(*longer, kMinAutomaticSide);
    return {side, side};
}

AdaptiveResolution::AdaptiveResolution(TransmitResolutionMode mode) : mode_(mode), current_(kMaxSide) {
    settle_timer_.setSingleShot(true);
    connect(&settle_timer_, &QTimer::timeout, this, &AdaptiveResolution::step);
}

std::optional<QSize> AdaptiveResolution::view_pixels() const {
    if (view_size_.isEmpty()) return std::nullopt;
    return (view_size_ * pixel_ratio_).toSize();
}

void AdaptiveResolution::set_mode(TransmitResolutionMode mode) {
    if (mode == mode_) return;
    mode_ = mode;
    settle_timer_.stop();
    use(mode == TransmitResolutionMode::Native ? kMaxSide : adaptive_target_dimension().value_or(current_));
}

void AdaptiveResolution::update_view_size(QSizeF size, double pixel_ratio) {
    if (!max_dimension_for(size, pixel_ratio) || (size == view_size_ && pixel_ratio == pixel_ratio_)) return;
    const bool first = view_size_.isEmpty();
    view_size_ = size;
    pixel_ratio_ = pixel_ratio;
    if (first) return step();
    schedule();
}

void AdaptiveResolution::set_host_pixel_limit(std::optional<int> limit) {
    if (limit == host_pixel_limit_) return;
    host_pixel_limit_ = limit;
    schedule();
}

void AdaptiveResolution::schedule() {
    if (mode_ == TransmitResolutionMode::Auto) settle_timer_.start(settle_time);
}

void AdaptiveResolution::step() {
    const auto target = adaptive_target_dimension();
    if (mode_ != TransmitResolutionMode::Auto || !target) return;
    const int base = std::min(current_, host_pixel_limit_.value_or(kMaxSide));
    if (is_significant_resolution_change(base, *target)) use(*target);
}

std::optional<int> AdaptiveResolution::adaptive_target_dimension() const {
    const auto shown = max_dimension_for(view_size_, pixel_ratio_);
    if (!shown) return std::nullopt;
    const int limit = std::min(host_pixel_limit_.value_or(kMaxSide), kMaxSide);
    return std::max(std::min(std::max(*shown, kMinAutomaticSide), limit), kMinSide);
}

void AdaptiveResolution::use(int dimension) {
    if (dimension == current_) return;
    current_ = dimension;
    Q_EMIT changed();
}

}  // namespace quillomar::app
