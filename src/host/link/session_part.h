#pragma once

#include "base/clock.h"
#include "host/link/session_end.h"

namespace quillomar::host {

/// A part of a running session, such as the clipboard. The stream loop calls these functions on the session's
/// thread.
class SessionPart {
 public:
    virtual ~SessionPart() = default;

    /// Continues after the controller has connected again. The link already has the new keys. The controller
    /// may have lost everything that was sent before.
    virtual void restart(Instant now) = 0;

    /// Does what is due. Called in each cycle of the loop, after all received messages have been handled. An
    /// error ends the session. Parts that have their own thread don't need this function.
    virtual StreamStep housekeeping(Instant) { return {}; }
    /// Returns the time at which housekeeping() must be called, even if nothing else happens.
    virtual Instant next_due() const { return Instant::max(); }
};

}  // namespace quillomar::host
