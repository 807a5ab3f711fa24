#pragma once

#include <atomic>

#include "base/thread.h"
#include "platform/screens.h"

namespace quillomar::platform {

class XFilm;

/// Films a display on a thread of its own, which sleeps while the display doesn't change.
class XCapture : public ScreenCapture {
 public:
    static std::expected<std::unique_ptr<ScreenCapture>, CaptureError> start(
        std::uint32_t display, const Screens::Settings& settings, std::shared_ptr<FrameQueue> frames);

    void set_frame_rate(std::uint32_t fps) override { interval_ = least_interval(fps); }

 private:
    explicit XCapture(std::uint32_t fps) : interval_(least_interval(fps)) {}
    /// A display that changes at the same rate is never quite regular: a picture that comes a little early
    /// must not wait, nor all that follow.
    static constexpr Duration least_interval(std::uint32_t fps) { return Duration(1s) / fps / 2; }
    Outcome<CaptureError> run(XFilm& film, FrameQueue& frames, const std::stop_token& stop);

    std::atomic<Duration> interval_;  ///< between two frames, at least
    base::Thread thread_;
};

}  // namespace quillomar::platform
