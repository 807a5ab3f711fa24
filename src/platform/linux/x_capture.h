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

    void set_frame_rate(std::uint32_t fps) override { interval_ = Duration(1s) / fps; }

 private:
    explicit XCapture(std::uint32_t fps) : interval_(Duration(1s) / fps) {}
    Outcome<CaptureError> run(XFilm& film, FrameQueue& frames, const std::stop_token& stop);

    std::atomic<Duration> interval_;  ///< between two frames, at least
    base::Thread thread_;
};

}  // namespace quillomar::platform
