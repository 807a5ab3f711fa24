#pragma once

#include <optional>

#include "base/clock.h"
#include "platform/capture_error.h"

namespace quillomar::host {

/// True when a new capture may find something to film again: the desktop was taken away for a moment, as by a
/// lock screen, or its display was unplugged and another is left.
bool is_desktop_loss(const std::optional<platform::CaptureError>& error);

/// Counts the restarts of a session's capture that did not hold.
class CaptureRestarts {
 public:
    static constexpr unsigned kMost = 2;

    bool exhausted() const { return in_a_row_ == kMost; }
    void restarted() { ++in_a_row_; }
    /// Frames for half a minute, without a gap of three seconds, make up for earlier restarts.
    void frame_taken(Instant now);

 private:
    unsigned in_a_row_ = 0;
    std::optional<Instant> run_start_;
    Instant last_frame_;
};

}  // namespace quillomar::host
