#pragma once

#include "host/desktop/platform_backend.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Makes an event happen on the desktop. `sequenced`: it has a place in an order, and is acknowledged.
Outcome<CaptureError> inject_input_event(const protocol::InputEventPacket& event, PlatformBackend& backend,
                                         bool sequenced);

}  // namespace quillomar::host
