#pragma once

#include <optional>

#include "base/clock.h"
#include "platform/capture_error.h"

namespace quillomar::host {

/// Returns true if a new capture may succeed: the desktop was unavailable for a moment, for example because
/// of a lock screen, or the display was unplugged and another one is left.
bool is_desktop_loss(const std::optional<platform::CaptureError>& error);

/// Limits how often a session restarts a failing capture.
class CaptureRestarts {
 public:
    static constexpr unsigned kMax = 2;

    bool exhausted() const { return in_a_row_ == kMax; }
    void restarted() { ++in_a_row_; }
    /// Resets the count after 30 seconds with frames, without a gap of more than three seconds.
    void frame_taken(Instant now);

 private:
    unsigned in_a_row_ = 0;
    std::optional<Instant> run_start_;
    Instant last_frame_;
};

}  // namespace quillomar::host
