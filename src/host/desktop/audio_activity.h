#pragma once

#include <atomic>

#include "base/clock.h"

namespace quillomar::host {

/// Records when a session last sent sound. Written by the session and read by the notifications. Thread-safe.
class AudioActivity {
 public:
    void sent(Instant now) { last_ = now; }
    /// Returns true if sound is being sent. Pauses of up to 3 seconds don't count.
    bool is_active(Instant now) const {
        const Instant last = last_;
        return last != Instant() && now - last <= 3s;
    }

 private:
    std::atomic<Instant> last_ = Instant();
};

}  // namespace quillomar::host
