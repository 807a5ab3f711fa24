#pragma once

#include <QString>
#include <optional>

#include "app/core/session/frame_statistics.h"

/// A session's figures as they are read.
namespace quillomar::app {

/// Of microseconds; "—" when nothing was measured.
QString format_latency_ms(std::int64_t microseconds);
/// What reaches the screen, as far as that is known.
double shown_fps(const bridge::VideoReceiveStats& stats, const std::optional<FrameRates>& rates);
/// "60 fps · 14 ms"
QString chip_figures(const bridge::VideoReceiveStats& stats, const std::optional<FrameRates>& rates);

}  // namespace quillomar::app
