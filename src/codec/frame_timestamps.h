#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/captured_frame.h"

namespace quillomar::codec {

/// Generates timestamps for the encoder, in milliseconds. They are at least one frame interval apart, because
/// the encoder derives the frame rate from them and assigns hardly any bits to a frame that follows too soon.
/// A frame that is encoded again gets a new timestamp.
class FrameTimestamps {
 public:
    explicit FrameTimestamps(std::uint32_t max_frame_rate) : period_(std::max(1000 / max_frame_rate, 1U)) {}

    std::int64_t next(const platform::CapturedFrame& frame) {
        const auto captured = static_cast<std::int64_t>(frame.captured_at_us / 1000);
        set_back_ += std::max<std::int64_t>(last_captured_ - captured, 0);
        last_captured_ = captured;
        last_ = std::max(captured + set_back_, last_ + period_);
        return last_;
    }
    /// Returns the frame interval in milliseconds.
    std::int64_t period() const { return period_; }

 private:
    std::int64_t period_;
    std::int64_t last_captured_ = 0;
    std::int64_t set_back_ = 0;  ///< total time by which the wall clock was set back during the session
    std::int64_t last_ = 0;
};

}  // namespace quillomar::codec
