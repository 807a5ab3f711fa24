#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "host/video/path_monitor.h"

namespace quillomar::host {

/// Chooses the frame rate of a session's video. It increases while the network has no queue, and decreases
/// while there is one or the desktop doesn't change.
class FrameRate {
 public:
    static constexpr std::uint32_t kMax = 60;

    explicit FrameRate(Instant now) : started_at_(now) {}

    /// Call this before each frame. `dynamic` is true if the previous frame has changed the picture.
    void tick(Instant now, const PathCondition& path, bool dynamic);
    void set_client_cap(std::uint32_t cap) {
        client_cap_ = std::max(cap, 1U);
        fps_ = std::min(fps_, *client_cap_);
    }
    void reset_path() { low_delay_streak_ = 0; }

    std::uint32_t fps() const { return fps_; }
    std::optional<std::uint32_t> client_cap() const { return client_cap_; }

 private:
    Instant started_at_;
    std::uint32_t fps_ = 30;
    std::uint32_t low_delay_streak_ = 0;
    std::optional<std::uint32_t> client_cap_;
    std::optional<Instant> static_since_;
    std::optional<std::uint32_t> fps_before_static_;
};

}  // namespace quillomar::host
