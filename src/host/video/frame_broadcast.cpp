#include "host/video/frame_broadcast.h"

namespace quillomar::host {
namespace {

constexpr Duration kMinFrameInterval = 1ms;

using platform::capture_error::Backpressure;
using platform::capture_error::OsError;

/// Returns true if there was no new frame, and the last one still shows the current state of the display.
bool shows_nothing_new(const CaptureError& error) {
    return platform::is_timeout(error) || std::holds_alternative<Backpressure>(error);
}

}  // namespace

std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> FrameBroadcast::start(
    std::unique_ptr<VideoStream> stream) {
    std::unique_ptr<FrameBroadcast> capture(new FrameBroadcast);
    auto body = [capture = capture.get(), stream = std::move(stream)](const std::stop_token& stop) mutable {
        capture->run(std::move(stream), stop);
    };
    auto thread = base::Thread::start("capture-hub", std::move(body));
    if (!thread) {
        return fail(OsError{thread.error().code(), "capture thread: " + thread.error().message()});
    }
    capture->thread_ = *std::move(thread);
    return capture;
}

void FrameBroadcast::run(std::unique_ptr<VideoStream> stream, const std::stop_token& stop) {
    SharedFrame last;
    Instant next = base::monotonic_now();
    while (!stop.stop_requested()) {
        auto frame = stream->next_frame();
        if (frame) {
            last = std::make_shared<const CapturedFrame>(*std::move(frame));
        } else if (!shows_nothing_new(frame.error())) {
            failure_.set(std::move(frame).error());
            break;
        }
        if (last) publish(last);
        next = std::max(next + kMinFrameInterval, base::monotonic_now());
        base::sleep_until(next, stop);
    }
    stream.reset();  // must end before the session is notified, which can start the next capture immediately
    frames_.close();
}

void FrameBroadcast::publish(const SharedFrame& frame) {
    while (frames_.try_send(SharedFrame(frame)) == base::Sent::Full) (void)frames_.try_recv();
}

}  // namespace quillomar::host
