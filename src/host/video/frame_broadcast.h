#pragma once

#include <expected>
#include <memory>
#include <optional>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/desktop/platform_backend.h"

namespace quillomar::host {

/// A captured frame that several threads share.
using SharedFrame = std::shared_ptr<const CapturedFrame>;

/// Runs a capture on a separate thread, and keeps the newest frames for the session. If the session is slow,
/// the oldest frames are dropped. While the display doesn't change, the last frame is repeated.
class FrameBroadcast {
 public:
    static std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> start(
        std::unique_ptr<VideoStream> stream);

    /// Returns the oldest available frame. Blocks until there is one. Returns nullptr after the deadline, or
    /// if the capture has ended; see ended().
    SharedFrame recv_until(Instant deadline, const std::stop_token& stop = {}) {
        return frames_.recv_until(deadline, stop).value_or(nullptr);
    }
    SharedFrame try_recv() { return frames_.try_recv().value_or(nullptr); }
    /// Returns true if the capture has ended and all frames have been taken.
    bool ended() const { return frames_.finished(); }
    /// Returns the error that has ended the capture, if there was one.
    std::optional<CaptureError> failure() const { return failure_.get(); }

    /// Wakes `waker` for each frame, and when the capture ends.
    void set_waker(std::shared_ptr<const base::Waker> waker) { frames_.set_waker(std::move(waker)); }

 private:
    static constexpr std::size_t kMaxHeld = 4;

    FrameBroadcast() = default;
    void run(std::unique_ptr<VideoStream> stream, const std::stop_token& stop);
    void publish(const SharedFrame& frame);

    base::Channel<SharedFrame> frames_{kMaxHeld};
    base::Guarded<std::optional<CaptureError>> failure_;
    base::Thread thread_;  // last member: must end before the others are destroyed
};

}  // namespace quillomar::host
