#pragma once

#include <atomic>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/channel.h"
#include "base/thread.h"
#include "host/desktop/platform_backend.h"
#include "host/video/hub_subscribe_error.h"

namespace quillomar::host {

/// A captured frame in the hands of several threads.
using SharedFrame = std::shared_ptr<const CapturedFrame>;

/// One reader of a capture. It holds a few frames at most; a slow reader loses the oldest.
class FrameSubscription {
 public:
    /// The oldest frame held; nothing when none comes until the deadline, or none will come: ended() tells
    /// which.
    SharedFrame recv_until(Instant deadline) { return slot_->frames.recv_until(deadline).value_or(nullptr); }
    SharedFrame try_recv() { return slot_->frames.try_recv().value_or(nullptr); }
    /// The capture has ended, and every frame was taken.
    bool ended() const { return slot_->frames.finished(); }

    /// How many frames this reader has lost.
    std::uint64_t dropped() const { return slot_->dropped; }
    /// For a reader that waits for other things too: each frame, and the end, wakes its wait_for_input().
    void wakes(std::shared_ptr<const base::Waker> waker) { slot_->frames.wakes(std::move(waker)); }

 private:
    friend class FrameBroadcast;
    struct Slot {
        explicit Slot(std::size_t depth) : frames(depth) {}
        base::Channel<SharedFrame> frames;
        std::atomic<std::uint64_t> dropped = 0;
    };
    explicit FrameSubscription(std::shared_ptr<Slot> slot) : slot_(std::move(slot)) {}

    std::shared_ptr<Slot> slot_;
};

/// Owns a running capture, and hands each frame to every subscriber without copying it. A display that
/// doesn't change gives its last frame again and again.
class FrameBroadcast {
 public:
    struct Settings {
        std::size_t max_subscribers = 1;
        std::size_t queue_depth = 4;
        Duration tick = 1ms;                       ///< the least time between two frames
        std::optional<std::uint64_t> frame_limit;  ///< ends after so many
    };

    static std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> start(
        std::unique_ptr<VideoStream> stream, const Settings& settings);
    static std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> start(
        std::unique_ptr<VideoStream> stream) {
        return start(std::move(stream), Settings());
    }
    ~FrameBroadcast() { close(); }

    std::expected<FrameSubscription, HubSubscribeError> subscribe();
    /// Ends the subscriptions and the capture, and waits for its thread.
    void close();

    /// Why the capture ended by itself, if it did.
    std::optional<CaptureError> failure() const;

    struct Statistics {
        std::atomic<std::uint64_t> published = 0;
        std::atomic<std::uint64_t> without_frame = 0;  ///< waits that ended in a time-out or an error
        std::atomic<std::uint64_t> dropped = 0;        ///< by all subscribers together
        std::atomic<std::uint64_t> waited_us = 0;      ///< for the display
        std::atomic<std::uint64_t> late_us = 0;        ///< behind the tick
    };
    const Statistics& statistics() const { return statistics_; }

 private:
    using Slot = FrameSubscription::Slot;

    explicit FrameBroadcast(const Settings& settings) : settings_(settings) {}
    void run(std::unique_ptr<VideoStream> stream, const std::stop_token& stop);
    void publish(const SharedFrame& frame);
    void end_subscriptions();

    const Settings settings_;

    mutable std::mutex broadcast_lock_;
    std::vector<std::weak_ptr<Slot>> subscribers_;
    std::optional<CaptureError> failure_;
    bool closed_ = false;

    Statistics statistics_;

    base::Thread thread_;
};

}  // namespace quillomar::host
