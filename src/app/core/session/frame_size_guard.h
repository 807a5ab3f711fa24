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
    /// The first picture of a session is always welcome, and any other one two seconds later.
    bool accept_frame_size(QSize frame, bool is_first, Instant now) {
        if (expected_ && frame != expected_->size && !is_first && now - expected_->since < 2s) return false;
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
