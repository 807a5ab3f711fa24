#pragma once

#include "client/bridge/session_records.h"
#include "protocol/input/input_events.h"

namespace quillomar::client::bridge {

/// Converts an event of the user interface to the format of the protocol.
protocol::InputEventPacket input_packet(const InputEvent& event);

}  // namespace quillomar::client::bridge
