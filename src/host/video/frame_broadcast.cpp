#include "host/video/frame_broadcast.h"

namespace quillomar::host {
namespace {

using platform::capture_error::Backpressure;
using platform::capture_error::OsError;

/// A wait without a new frame, after which the last one is still what the display shows.
bool is_time_out(const CaptureError& error) {
    const auto* os_error = std::get_if<OsError>(&error);
    return (os_error && os_error->code == OsError::kTimedOut) || std::holds_alternative<Backpressure>(error);
}

}  // namespace

std::expected<std::unique_ptr<FrameBroadcast>, CaptureError> FrameBroadcast::start(
    std::unique_ptr<VideoStream> stream, const Settings& settings) {
    std::unique_ptr<FrameBroadcast> hub(new FrameBroadcast(settings));
    auto body = [hub = hub.get(), stream = std::move(stream)](const std::stop_token& stop) mutable {
        hub->run(std::move(stream), stop);
    };
    auto thread = base::Thread::start("capture-hub", std::move(body));
    if (!thread) {
        return fail(OsError{thread.error().code(), "capture thread: " + thread.error().message()});
    }
    hub->thread_ = *std::move(thread);
    return hub;
}

std::expected<FrameSubscription, HubSubscribeError> FrameBroadcast::subscribe() {
    std::lock_guard lock(broadcast_lock_);
    std::erase_if(subscribers_, [](const auto& slot) { return slot.expired(); });
    if (subscribers_.size() >= settings_.max_subscribers) {
        return fail(hub_subscribe_error::AtCap{settings_.max_subscribers});
    }
    auto slot = std::make_shared<Slot>(settings_.queue_depth);
    if (closed_) {
        slot->frames.close();
    } else {
        subscribers_.push_back(slot);
    }
    return FrameSubscription(std::move(slot));
}

void FrameBroadcast::close() {
    thread_.request_stop();
    end_subscriptions();
    thread_.join();
}

std::optional<CaptureError> FrameBroadcast::failure() const {
    std::lock_guard lock(broadcast_lock_);
    return failure_;
}

void FrameBroadcast::run(std::unique_ptr<VideoStream> stream, const std::stop_token& stop) {
    SharedFrame last;
    Instant tick = base::monotonic_now();
    while (!stop.stop_requested()) {
        const Instant asked = base::monotonic_now();
        auto frame = stream->next_frame();
        statistics_.waited_us += base::microseconds(base::monotonic_now() - asked);
        if (frame) {
            last = std::make_shared<const CapturedFrame>(*std::move(frame));
        } else {
            ++statistics_.without_frame;
            if (!is_time_out(frame.error())) {
                std::lock_guard lock(broadcast_lock_);
                failure_ = std::move(frame).error();
                break;
            }
        }
        if (last) {
            publish(last);
            if (++statistics_.published == settings_.frame_limit) break;
        }

        tick += settings_.tick;
        if (const Instant now = base::monotonic_now(); now > tick) {
            statistics_.late_us += base::microseconds(now - tick);
            tick = now;
        } else {
            base::sleep_until(tick, stop);
        }
    }
    stream.reset();  // before the subscribers hear of the end: the next capture may follow at once
    end_subscriptions();
}

void FrameBroadcast::publish(const SharedFrame& frame) {
    std::lock_guard lock(broadcast_lock_);
    for (const std::weak_ptr<Slot>& subscriber : subscribers_) {
        auto slot = subscriber.lock();
        if (!slot) continue;
        while (slot->frames.try_send(SharedFrame(frame)) == base::Sent::Full) {
            if (!slot->frames.try_recv()) continue;
            ++slot->dropped;
            ++statistics_.dropped;
        }
    }
}

void FrameBroadcast::end_subscriptions() {
    std::lock_guard lock(broadcast_lock_);
    closed_ = true;
    for (const std::weak_ptr<Slot>& subscriber : subscribers_) {
        if (auto slot = subscriber.lock()) slot->frames.close();
    }
    subscribers_.clear();
}

}  // namespace quillomar::host
