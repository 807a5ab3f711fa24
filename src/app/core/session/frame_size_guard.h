#pragma once

#include <QSize>
#include <optional>

#include "base/clock.h"

namespace quillomar::app {

/// When the remote display changes its size, pictures of the old one may still come. They are held back, or
/// the picture would jump to and fro.
class FrameSizeGuard {
 public:
    void expect_display_size(QSize size, Instant now) {
        if (!size.isEmpty()) expected_ = {size, now};
    }
    /// For two seconds at most.
    bool holds_back(QSize frame, Instant now) const {
        return expected_ && frame != expected_->size && now - expected_->since < 2s;
    }
    /// The first picture of a session is always welcome.
    bool accept_frame_size(QSize frame, bool is_first, Instant now) {
        if (holds_back(frame, now) && !is_first) return false;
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
