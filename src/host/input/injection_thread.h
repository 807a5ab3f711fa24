#pragma once

#include <cstdint>
#include <memory>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "host/desktop/platform_backend.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Makes input events happen on the desktop, one after the other, on a thread of its own: a long text takes
/// seconds, and the session goes on meanwhile.
class InjectionThread {
 public:
    /// Each event that has happened wakes the session.
    InjectionThread(PlatformBackend& backend, std::shared_ptr<const base::Waker> session);
    /// Drops what hasn't happened yet, and lets go of every key and button.
    ~InjectionThread();

    struct Task {
        protocol::InputEventPacket event;
        bool sequenced;  ///< it has a place in an order, and is acknowledged
    };
    /// Never waits; what finds no room is dropped.
    void inject(Task task);
    /// True while so many events wait that no more should be taken.
    bool behind() const { return tasks_.size() >= kMostTaken; }

    struct Progress {
        std::uint64_t last_id = 0;  ///< of the sequenced events
        bool all_happened = true;   ///< all of these
        std::uint64_t tasks = 0;
    };
    Progress progress() const { return progress_.get(); }
    bool idle() const { return progress().tasks == given_; }
    /// Waits until everything has happened, or the deadline has passed.
    void finish(Instant deadline) {
        progress_.wait_until(deadline, [&](const Progress& progress) { return progress.tasks == given_; });
    }

 private:
    static constexpr std::size_t kMostTaken = 2048;    // what happens within the second after a goodbye
    static constexpr std::size_t kMostWaiting = 2560;  // an event may let hundreds go that waited for it

    void run(const std::stop_token& stop);

    PlatformBackend& backend_;
    const std::shared_ptr<const base::Waker> session_;
    base::Channel<Task> tasks_{kMostWaiting};
    base::Guarded<Progress> progress_;
    std::uint64_t given_ = 0;
    base::Thread thread_;
};

}  // namespace quillomar::host
