#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace quillomar::host {

/// The reason why a session stops streaming. Plain strings, which most operations return as errors, are
/// treated as failures.
struct SessionEnd {
    SessionEnd(std::string failure) : text(std::move(failure)) {}

    /// Returns a reason that isn't a failure of the host, such as a disconnected controller.
    static SessionEnd because(std::string reason) {
        SessionEnd end(std::move(reason));
        end.orderly = true;
        return end;
    }

    /// Returns the reason for a session that a user of this computer has ended. Its controller is refused for
    /// a while.
    static SessionEnd by_local_user(std::string reason) {
        SessionEnd end = because(std::move(reason));
        end.refuse_controller = true;
        return end;
    }

    std::string text;
    bool orderly = false;
    bool refuse_controller = false;
};

/// Result of a step of the stream loop. An error ends the session.
using StreamStep = Outcome<SessionEnd>;

}  // namespace quillomar::host
