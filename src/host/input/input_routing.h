#pragma once

#include <cstdint>

#include "host/desktop/platform_backend.h"
#include "host/input/injection_thread.h"
#include "host/input/input_sequencer.h"
#include "host/link/session_end.h"
#include "host/link/session_link.h"

namespace quillomar::host {

/// Lets the controller's keys, clicks and movements happen on the desktop, each once and in their order, and
/// acknowledges them.
class InputRouting {
 public:
    /// `waker` ends the session's wait when there is something to acknowledge. However the session ends, no
    /// key or button stays down; the next one may begin at once.
    InputRouting(PlatformBackend& backend, std::shared_ptr<const base::Waker> waker)
        : backend_(backend),
          waker_(std::move(waker)),
          injection_(std::make_unique<InjectionThread>(backend_, waker_)) {}

    /// Takes a frame of the input channel, still encrypted. One that doesn't decrypt is dropped; one that
    /// does, and then makes no sense, ends the session.
    StreamStep route(SessionLink& link, protocol::Frame& frame, Instant now);

    /// Acknowledges what has happened since the last time.
    Outcome<std::string> acknowledge_news(SessionLink& link);
    /// Whether all that has come has also happened.
    bool idle() const { return injection_->idle(); }

    /// The controller has said goodbye: what it typed just before still happens, if that takes no more than a
    /// second.
    void finish() { injection_->finish(base::monotonic_now() + 1s); }

    /// The controller has connected anew: it counts its events from 1 again, and holds nothing down.
    void restart();

 private:
    void inject_unsequenced(const protocol::InputEventPacket& event, std::uint64_t frame_seq);
    Outcome<std::string> acknowledge(SessionLink& link);

    PlatformBackend& backend_;
    const std::shared_ptr<const base::Waker> waker_;
    std::unique_ptr<InjectionThread> injection_;
    InputSequencer sequencer_;
    bool some_lost_ = false;  ///< of the sequenced events
    std::uint64_t acknowledged_ = 0;
    std::uint64_t last_move_ = 0;  ///< the number of the frame that brought it
};

}  // namespace quillomar::host
