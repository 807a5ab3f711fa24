#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

namespace bridge = client::bridge;

/// Video frames per second: received, decoded, shown and dropped.
struct FrameRates {
    double seconds = 0;  ///< duration of the measurement
    double received_fps = 0;
    double decode_fps = 0;
    double to_display_fps = 0;
    double superseded_per_second = 0;
    double key_wait_drops_per_second = 0;
    double queue_full_drops_per_second = 0;
};
/// Returns std::nullopt if the counters were reset in between.
std::optional<FrameRates> frame_rates_between(const bridge::VideoReceiveStats& older, Instant older_time,
                                              const bridge::VideoReceiveStats& newer, Instant newer_time);

/// Calculates rates from a session's counters, and logs them every five seconds.
class FrameStatisticsSampler {
 public:
    using Log = std::function<void(const std::string& line)>;
    FrameStatisticsSampler(Log info, Log warn) : info_(std::move(info)), warn_(std::move(warn)) {}

    /// Returns the rates since the last sample. `path` is how frames reach the screen, for the log.
    std::optional<FrameRates> sample_frame_statistics(const bridge::VideoReceiveStats& stats, Instant now,
                                                      std::string_view path);

 private:
    struct Sample {
        bridge::VideoReceiveStats stats;
        Instant time;
    };
    Log info_, warn_;
    std::optional<Sample> previous_;
    std::optional<Sample> window_start_;  // start of the period that the next log line covers
    std::int64_t last_issues_ = 0;
};

}  // namespace quillomar::app
