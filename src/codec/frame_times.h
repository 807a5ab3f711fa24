#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/captured_frame.h"

namespace quillomar::codec {

/// The times of an encoder's frames, in milliseconds, at least one frame's time apart: the encoder takes what
/// lies between two for the frame rate, and gives a frame that follows too soon next to no bits. A picture
/// that doesn't change, but is encoded again, gets a later time too.
class FrameTimes {
 public:
    explicit FrameTimes(std::uint32_t max_frame_rate) : period_(std::max(1000 / max_frame_rate, 1U)) {}

    std::int64_t next(const platform::CapturedFrame& frame) {
        const auto captured = static_cast<std::int64_t>(frame.captured_at_us / 1000);
        set_back_ += std::max<std::int64_t>(last_captured_ - captured, 0);
        last_captured_ = captured;
        last_ = std::max(captured + set_back_, last_ + period_);
        return last_;
    }
    /// How long one frame is shown.
    std::int64_t period() const { return period_; }

 private:
    std::int64_t period_;
    std::int64_t last_captured_ = 0;
    std::int64_t set_back_ = 0;  ///< by how much the wall clock was, during the session
    std::int64_t last_ = 0;
};

}  // namespace quillomar::codec
