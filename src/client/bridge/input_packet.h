#pragma once

#include "client/bridge/session_records.h"
#include "protocol/input/input_events.h"

namespace quillomar::client::bridge {

/// An event of the user interface as it goes to the host.
protocol::InputEventPacket input_packet(const InputEvent& event);

}  // namespace quillomar::client::bridge
