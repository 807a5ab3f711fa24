#pragma once

#include "base/bytes.h"
#include "base/clock.h"
#include "protocol/payload_type.h"

namespace quillomar::client {

/// A part of the session that takes what the host sends beside video and control messages: sound, clipboard
/// texts, files. The I/O thread calls it, so it never waits.
class PayloadHandler {
 public:
    virtual ~PayloadHandler() = default;
    virtual void on_payload(protocol::PayloadType type, ByteView payload, Instant now) = 0;
    /// Every 25 ms at least.
    virtual void on_tick(Instant) {}
};

}  // namespace quillomar::client
