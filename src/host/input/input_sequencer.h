#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/clock.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Puts a session's input events into the order of their ids, which start at 1. Waits for missing events for
/// up to 8 seconds, or until 256 later events are waiting.
class InputSequencer {
 public:
    struct Due {
        std::vector<protocol::InputEventPacket> events;
        bool some_lost = false;  ///< events before one of these are missing
    };
    /// Adds an event, and returns the events that are next in order. Drops events that have been received
    /// before.
    Due add(protocol::InputEventPacket event, Instant now);

 private:
    struct Waiting {
        protocol::InputEventPacket event;
        Instant since;
    };
    std::map<std::uint64_t, Waiting> waiting_;  // all above next_id_
    std::uint64_t next_id_ = 1;
};

}  // namespace quillomar::host
