#include "app/core/session/session_figures.h"

namespace quillomar::app {

QString format_latency_ms(std::int64_t microseconds) {
    return microseconds > 0 ? QString::number(static_cast<double>(microseconds) / 1000, 'f', 0)
                            : QStringLiteral("—");
}

double shown_fps(const bridge::VideoReceiveStats& stats, const std::optional<FrameRates>& rates) {
    return rates ? rates->to_display_fps : stats.fps;
}

QString format_short_statistics(const bridge::VideoReceiveStats& stats,
                                const std::optional<FrameRates>& rates) {
    return QString("%1 fps · %2 ms")
        .arg(shown_fps(stats, rates), 0, 'f', 0)
        .arg(format_latency_ms(stats.latency_us));
}

}  // namespace quillomar::app
