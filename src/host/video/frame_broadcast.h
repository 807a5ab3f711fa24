#pragma once

#include <expected>
#include <memory>
#include <optional>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/desktop/platform_backend.h"

namespace quillomar::host {

/// A captured frame in the hands of several threads.
using SharedFrame = std::shared_ptr<const CapturedFrame>;

/// Runs a capture on a thread of its own and keeps its newest frames for the session, which loses the oldest
/// when it is slow. A display that doesn't change gives its last frame again and again.
class FrameBroadcast {
 public:
    static std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> start(
        std::unique_ptr<VideoStream> stream);

    /// The oldest frame held; nothing when none comes until the deadline, or none will come: ended() tells
    /// which.
    SharedFrame recv_until(Instant deadline, const std::stop_token& stop = {}) {
        return frames_.recv_until(deadline, stop).value_or(nullptr);
    }
    SharedFrame try_recv() { return frames_.try_recv().value_or(nullptr); }
    /// The capture has ended, and every frame was taken.
    bool ended() const { return frames_.finished(); }
    /// Why it ended by itself, if it did.
    std::optional<CaptureError> failure() const { return failure_.get(); }

    /// For a reader that waits for other things too: each frame, and the end, wakes its wait_for_input().
    void wakes(std::shared_ptr<const base::Waker> waker) { frames_.wakes(std::move(waker)); }

 private:
    static constexpr std::size_t kMostHeld = 4;

    FrameBroadcast() = default;
    void run(std::unique_ptr<VideoStream> stream, const std::stop_token& stop);
    void publish(const SharedFrame& frame);

    base::Channel<SharedFrame> frames_{kMostHeld};
    base::Guarded<std::optional<CaptureError>> failure_;
    base::Thread thread_;  // last: it ends before the rest goes
};

}  // namespace quillomar::host
