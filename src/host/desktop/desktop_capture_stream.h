#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "codec/picture_scaling.h"
#include "host/desktop/platform_backend.h"
#include "platform/desktop.h"

namespace quillomar::host {

/// Captures one display for a session, scaled down to the requested size if necessary. Each frame includes
/// the pointer's position. Repeats the last frame if nothing has changed.
class DesktopCaptureStream : public VideoStream {
 public:
    static std::expected<std::unique_ptr<VideoStream>, CaptureError> start(const platform::Desktop& desktop,
                                                                           const platform::Display& display,
                                                                           const CaptureConfig& config);

    std::expected<CapturedFrame, CaptureError> next_frame() override;
    Outcome<CaptureError> set_frame_rate(std::uint32_t fps) override;
    Outcome<CaptureError> set_resolution(std::uint32_t width, std::uint32_t height) override;
    CaptureStats stats() const override { return stats_; }

 private:
    DesktopCaptureStream(const platform::Desktop& desktop, const platform::Display& display,
                         const CaptureConfig& config)
        : desktop_(desktop), display_(display), config_(config) {}

    void replace_last_frame(CapturedFrame frame);
    CapturedFrame fitted_frame();
    std::optional<std::pair<std::int32_t, std::int32_t>> cursor_position(const CapturedFrame& frame) const;

    platform::Desktop desktop_;
    platform::Display display_;
    CaptureConfig config_;
    std::unique_ptr<platform::ScreenCapture> capture_;
    std::optional<CapturedFrame> last_frame_;  ///< before scaling
    codec::FrameScaler scaler_;
    CaptureStats stats_;
};

}  // namespace quillomar::host
