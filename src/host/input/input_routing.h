#pragma once

#include <cstdint>

#include "host/desktop/platform_backend.h"
#include "host/input/injection_thread.h"
#include "host/input/input_sequencer.h"
#include "host/link/session_link.h"
#include "host/link/session_part.h"

namespace quillomar::host {

/// Injects the controller's input events into the desktop, each once and in order, and acknowledges them.
class InputRouting : public SessionPart {
 public:
    /// The destructor releases all keys and buttons, so that the next session can start immediately.
    InputRouting(SessionLink& link, PlatformBackend& backend)
        : link_(link),
          backend_(backend),
          injection_(std::make_unique<InjectionThread>(backend, link.waker)) {}

    /// Handles a decrypted input event. An invalid one ends the session.
    StreamStep receive(const protocol::Frame& frame, Instant now);

    /// Returns true if all received events have been injected.
    bool idle() const { return injection_->idle(); }

    /// Call this when the controller ends the session. Blocks for up to one second until the last events have
    /// been injected.
    void finish() { injection_->finish(base::monotonic_now() + 1s); }

    /// Acknowledges the events that have been injected since the last call. If the controller is silent for a
    /// few seconds, releases all keys and later all buttons, because it may have crashed while one was
    /// pressed. If programs repeat held keys on their own, releases the last key after about a second. If the
    /// user still holds a key after an interruption, its next repetition presses it again.
    StreamStep housekeeping(Instant now) override;
    /// Releases all keys and buttons, and expects events that are numbered from 1 again.
    void restart(Instant now) override;

 private:
    void inject_unsequenced(const protocol::InputEventPacket& event, std::uint64_t frame_seq);
    Outcome<std::string> acknowledge();
    void remember_key(const protocol::InputEventPacket& event);
    void release_if_silent(Duration silence);

    SessionLink& link_;
    PlatformBackend& backend_;
    std::unique_ptr<InjectionThread> injection_;
    InputSequencer sequencer_;
    /// The last pressed key, until it is released. Only set if programs repeat it.
    std::optional<protocol::KeyboardPayload> last_key_;
    bool controller_repeats_keys_ = false;  ///< false if the user has turned off key repeat
    bool some_lost_ = false;                ///< at least one sequenced event never arrived
    std::uint64_t acknowledged_ = 0;
    std::uint64_t last_move_ = 0;  ///< sequence number of the frame with the last movement
};

}  // namespace quillomar::host
