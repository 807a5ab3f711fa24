#pragma once

#include <atomic>

#include "base/clock.h"

namespace quillomar::host {

/// When a session has last sent sound. The session writes it and the notices read it.
class SoundStamp {
 public:
    void sent(Instant now) { last_ = now; }
    /// Whether sound is being sent, not counting short pauses.
    bool sounds(Instant now) const {
        const Instant last = last_;
        return last != Instant() && now - last <= 3s;
    }

 private:
    std::atomic<Instant> last_ = Instant();
};

}  // namespace quillomar::host
