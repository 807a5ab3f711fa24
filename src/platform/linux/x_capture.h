#pragma once

#include <atomic>

#include "base/poll.h"
#include "base/thread.h"
#include "platform/screens.h"

namespace quillomar::platform {

class XFilm;

/// Films a display on a thread of its own, which sleeps while the display doesn't change.
class XCapture : public ScreenCapture {
 public:
    static std::expected<std::unique_ptr<ScreenCapture>, CaptureError> start(
        std::uint32_t display, const Screens::Settings& settings, std::shared_ptr<FrameQueue> frames);
    ~XCapture() override {
        stop_ = true;
        waker_.wake();
    }

    void set_frame_rate(std::uint32_t fps) override { interval_ = Duration(1s) / fps; }

 private:
    explicit XCapture(std::uint32_t fps) : interval_(Duration(1s) / fps) {}
    Outcome<CaptureError> run(XFilm& film, FrameQueue& frames);

    std::atomic<Duration> interval_;  ///< between two frames, at least
    std::atomic<bool> stop_ = false;
    base::Waker waker_;
    base::Thread thread_;
};

}  // namespace quillomar::platform
