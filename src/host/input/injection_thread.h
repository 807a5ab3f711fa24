#pragma once

#include <cstdint>
#include <memory>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/desktop/platform_backend.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Injects input events into the desktop, in order and on a separate thread: a long text takes seconds, and
/// must not block the session.
class InjectionThread {
 public:
    /// Wakes `session` after each event.
    InjectionThread(PlatformBackend& backend, std::shared_ptr<const base::Waker> session);
    /// Drops the remaining events, and releases all keys and buttons.
    ~InjectionThread();

    struct Task {
        protocol::InputEventPacket event;
        bool sequenced;  ///< the event has an id, and is acknowledged
        Instant received = base::monotonic_now();
    };
    /// Doesn't block. Drops the event if the queue is full, or if the desktop ignores input for more than a
    /// second.
    void inject(Task task);
    /// Returns true if so many events are queued that the session should stop accepting new ones.
    bool is_overloaded() const { return tasks_.size() >= kMaxAccepted; }

    struct Progress {
        std::uint64_t last_id = 0;  ///< id of the last sequenced event
        bool all_succeeded = true;  ///< no sequenced event has failed
        std::uint64_t tasks = 0;
    };
    Progress progress() const { return progress_.get(); }
    bool idle() const { return progress().tasks == submitted_; }
    /// Blocks until all events have been injected, or until the deadline.
    void finish(Instant deadline) {
        progress_.wait_until(deadline,
                             [&](const Progress& progress) { return progress.tasks == submitted_; });
    }

 private:
    /// This many events can be injected within a second, before a session ends.
    static constexpr std::size_t kMaxAccepted = 2048;
    // Larger, because one event can release hundreds that have waited for it.
    static constexpr std::size_t kMaxWaiting = 2560;

    /// If the desktop ignores input for longer, the user may already be doing something else.
    static constexpr Duration kMaxDelay = 1s;

    void run(const std::stop_token& stop);
    void wait_for_desktop(Instant deadline, const std::stop_token& stop);

    PlatformBackend& backend_;
    const std::shared_ptr<const base::Waker> session_;
    base::Channel<Task> tasks_{kMaxWaiting};
    base::Guarded<Progress> progress_;
    std::uint64_t submitted_ = 0;
    base::Thread thread_;
};

}  // namespace quillomar::host
