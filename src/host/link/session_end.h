#pragma once

#include <string>
#include <utility>

#include "base/result.h"

namespace quillomar::host {

/// Why a session stops streaming. A plain text, as most operations return it, is a failure.
struct SessionEnd {
    SessionEnd(std::string failure) : text(std::move(failure)) {}

    /// The session is over, but nothing went wrong inside the host.
    static SessionEnd because(std::string reason) {
        SessionEnd end(std::move(reason));
        end.orderly = true;
        return end;
    }

    std::string text;
    bool orderly = false;
};

/// A step of the stream loop, which goes on unless the step ends it.
using StreamStep = Outcome<SessionEnd>;

}  // namespace quillomar::host
