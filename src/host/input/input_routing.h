#pragma once

#include <cstdint>

#include "host/desktop/platform_backend.h"
#include "host/input/injection_thread.h"
#include "host/input/input_sequencer.h"
#include "host/link/session_end.h"
#include "host/link/session_link.h"

namespace quillomar::host {

/// Injects the controller's input events into the desktop, each once and in order, and acknowledges them.
class InputRouting {
 public:
    /// `waker` wakes the session when there is something to acknowledge. The destructor releases all keys and
    /// buttons, so that the next session can start immediately.
    InputRouting(PlatformBackend& backend, std::shared_ptr<const base::Waker> waker)
        : backend_(backend),
          waker_(std::move(waker)),
          injection_(std::make_unique<InjectionThread>(backend_, waker_)) {}

    /// Handles an encrypted frame of the input channel. Drops it if it can't be decrypted. A decrypted frame
    /// with an invalid event ends the session.
    StreamStep route(SessionLink& link, protocol::Frame& frame, Instant now);

    /// Acknowledges the events that have been injected since the last call.
    Outcome<std::string> acknowledge_new_events(SessionLink& link);
    /// Returns true if all received events have been injected.
    bool idle() const { return injection_->idle(); }

    /// Call this when the controller ends the session. Blocks for up to one second until the last events have
    /// been injected.
    void finish() { injection_->finish(base::monotonic_now() + 1s); }

    /// Call this regularly, with the time since the controller's last message. After a few seconds, releases
    /// all keys and later all buttons, because the controller may have crashed while one was pressed. If the
    /// user still holds a key after an interruption, its next repetition presses it again.
    void release_if_silent(Duration silence);

    /// Call this when the controller has connected again. It then numbers its events from 1, and all keys are
    /// released.
    void restart();

 private:
    void inject_unsequenced(const protocol::InputEventPacket& event, std::uint64_t frame_seq);
    Outcome<std::string> acknowledge(SessionLink& link);

    PlatformBackend& backend_;
    const std::shared_ptr<const base::Waker> waker_;
    std::unique_ptr<InjectionThread> injection_;
    InputSequencer sequencer_;
    bool some_lost_ = false;  ///< at least one sequenced event never arrived
    std::uint64_t acknowledged_ = 0;
    std::uint64_t last_move_ = 0;  ///< sequence number of the frame with the last movement
};

}  // namespace quillomar::host
