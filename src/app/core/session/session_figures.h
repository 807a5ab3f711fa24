#pragma once

#include <QString>
#include <optional>

#include "app/core/session/frame_statistics.h"

/// Formats a session's statistics for the user.
namespace quillomar::app {

/// Returns milliseconds without a unit, or "—" if nothing was measured.
QString format_latency_ms(std::int64_t microseconds);
/// Returns how many video frames per second reach the screen. Until `rates` are known, returns the library's
/// own value.
double shown_fps(const bridge::VideoReceiveStats& stats, const std::optional<FrameRates>& rates);
/// Returns a text such as "60 fps · 14 ms".
QString format_short_statistics(const bridge::VideoReceiveStats& stats,
                                const std::optional<FrameRates>& rates);

}  // namespace quillomar::app
