#pragma once

#include "host/desktop/platform_backend.h"
#include "protocol/input/input_events.h"

namespace quillomar::host {

/// Injects an event into the desktop. `sequenced` is true for events that are numbered and acknowledged.
Outcome<CaptureError> inject_input_event(const protocol::InputEventPacket& event, PlatformBackend& backend,
                                         bool sequenced);

}  // namespace quillomar::host
