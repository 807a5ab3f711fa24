#pragma once

#include <QSize>
#include <optional>

#include "base/clock.h"

namespace quillomar::app {

/// Holds back video frames of the previous size for a while after the remote display has changed its size.
/// Otherwise, the picture would jump back and forth.
class FrameSizeGuard {
 public:
    void expect_display_size(QSize size, Instant now) {
        if (!size.isEmpty()) expected_ = {size, now};
    }
    /// Returns true for frames of another size, for up to two seconds after a change.
    bool must_hold_back(QSize frame, Instant now) const {
        return expected_ && frame != expected_->size && now - expected_->since < 2s;
    }
    /// Returns true if the frame can be shown. The first frame of a session always can.
    bool accept_frame_size(QSize frame, bool is_first, Instant now) {
        if (must_hold_back(frame, now) && !is_first) return false;
        expected_.reset();
        return true;
    }

 private:
    struct Expected {
        QSize size;
        Instant since;
    };
    std::optional<Expected> expected_;
};

}  // namespace quillomar::app
