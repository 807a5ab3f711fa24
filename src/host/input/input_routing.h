#pragma once

#include <cstdint>

#include "host/desktop/platform_backend.h"
#include "host/input/input_sequencer.h"
#include "host/link/session_end.h"
#include "host/link/session_link.h"

namespace quillomar::host {

/// Lets the controller's keys, clicks and movements happen on the desktop, each once and in their order, and
/// acknowledges them.
class InputRouting {
 public:
    explicit InputRouting(PlatformBackend& backend) : backend_(backend) {}
    /// However a session ends, no key or button stays down; the next one may begin at once.
    ~InputRouting() { backend_.release_input(); }
    InputRouting(const InputRouting&) = delete;
    InputRouting& operator=(const InputRouting&) = delete;

    /// Takes a frame of the input channel, still encrypted. One that doesn't decrypt is dropped; one that
    /// does, and then makes no sense, ends the session.
    StreamStep route(SessionLink& link, protocol::Frame& frame, Instant now);

    /// The controller has connected anew: it counts its events from 1 again, and holds nothing down.
    void restart();

 private:
    void inject_unsequenced(const protocol::InputEventPacket& event, std::uint64_t frame_seq);
    void inject_due(const InputSequencer::Due& due);
    Outcome<std::string> acknowledge(SessionLink& link) const;

    PlatformBackend& backend_;
    InputSequencer sequencer_;
    bool all_injected_ = true;     ///< of the sequenced events
    std::uint64_t last_move_ = 0;  ///< the number of the frame that brought it
};

}  // namespace quillomar::host
