#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/clock.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Puts a session's input events into the order of their ids, which count from 1, however the network
/// delivers them. Ids that don't come are waited for 8 seconds, or until 256 later events wait for them.
class InputSequencer {
 public:
    struct Due {
        std::vector<protocol::InputEventPacket> events;
        bool some_lost = false;  ///< before one of these events
    };
    /// Takes an event, and gives those whose turn has come. An event that was there before is dropped.
    Due take(protocol::InputEventPacket event, Instant now);

 private:
    struct Waiting {
        protocol::InputEventPacket event;
        Instant since;
    };
    std::map<std::uint64_t, Waiting> waiting_;  // all above next_id_
    std::uint64_t next_id_ = 1;
};

}  // namespace quillomar::host
