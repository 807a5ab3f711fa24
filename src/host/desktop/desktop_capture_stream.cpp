#include "host/desktop/desktop_capture_stream.h"

#include <algorithm>
#include <cmath>

namespace quillomar::host {
namespace {

using platform::capture_error::OsError;

constexpr Duration kMaxWait = 66ms;

/// Converts a coordinate on the desktop to a pixel of the display's frame. Points outside the display are
/// moved to its edge.
std::int32_t place_on_frame(double location, std::int32_t origin, std::uint32_t size, std::uint32_t pixels) {
    const double share = std::clamp((location - origin) / std::max(size, 1u), 0.0, 1.0);
    return static_cast<std::int32_t>(std::round(share * (std::max(pixels, 1u) - 1)));
}

}  // namespace

std::expected<std::unique_ptr<VideoStream>, CaptureError> DesktopCaptureStream::start(
    const platform::Desktop& desktop, const platform::Display& display, const CaptureConfig& config) {
    std::unique_ptr<DesktopCaptureStream> stream(new DesktopCaptureStream(desktop, display, config));
    TRY(stream->capture_,
        desktop.screens->capture(display.number, {.frame_rate = std::max(config.frame_rate, 1u),
                                                  .include_cursor = config.include_cursor}));
    return stream;
}

std::expected<CapturedFrame, CaptureError> DesktopCaptureStream::next_frame() {
    TRY(auto next, capture_->next_frame(base::monotonic_now() + kMaxWait));
    if (next) {
        replace_last_frame(*std::move(next));
    } else if (!last_frame_) {
        return fail(OsError{OsError::kTimedOut, "timed out waiting for ScreenCaptureKit frame"});
    }
    CapturedFrame frame = fitted_frame();
    frame.cursor_position = cursor_position(frame);
    return frame;
}

void DesktopCaptureStream::replace_last_frame(CapturedFrame frame) {
    ++stats_.frames_delivered;
    // There are no dirty rects after the display has changed its size or position.
    const bool display_changed = last_frame_ && !frame.dirty_rects;
    last_frame_ = std::move(frame);
    if (!display_changed) return;
    const auto displays = desktop_.screens->displays();
    if (!displays) return;
    const auto found = std::ranges::find(*displays, display_.number, &platform::Display::number);
    if (found != displays->end()) display_ = *found;
}

CapturedFrame DesktopCaptureStream::fitted_frame() {
    const codec::Size size{std::min(last_frame_->width, config_.width),
                           std::min(last_frame_->height, config_.height)};
    if (size.width == last_frame_->width && size.height == last_frame_->height) return *last_frame_;
    return scaler_.downsample_bgra(*last_frame_, size).value_or(*last_frame_);
}

std::optional<std::pair<std::int32_t, std::int32_t>> DesktopCaptureStream::cursor_position(
    const CapturedFrame& frame) const {
    const auto pointer = desktop_.pointer->position();
    if (!pointer || !std::isfinite(pointer->x) || !std::isfinite(pointer->y)) return std::nullopt;
    return std::pair(place_on_frame(pointer->x, display_.x, display_.width, frame.width),
                     place_on_frame(pointer->y, display_.y, display_.height, frame.height));
}

Outcome<CaptureError> DesktopCaptureStream::set_frame_rate(std::uint32_t fps) {
    config_.frame_rate = std::max(fps, 1u);
    capture_->set_frame_rate(config_.frame_rate);
    return {};
}

Outcome<CaptureError> DesktopCaptureStream::set_resolution(std::uint32_t width, std::uint32_t height) {
    config_.width = width;
    config_.height = height;
    return {};
}

}  // namespace quillomar::host
