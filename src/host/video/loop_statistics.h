#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/clock.h"
#include "host/video/video_pacer.h"

/// Statistics of a session's stream loop: the time that each stage takes, and the number of frames in each
/// step. Logged once per second.
namespace quillomar::host {

enum class LoopStage : std::uint8_t {
    Other,
    Audio,
    Drain,
    Housekeeping,
    CaptureWait,
    PreEncode,
    Submit,
    Collect,
    PostEncode,
    Pack,
    Send,
    End,  ///< not a stage; must remain the last value
};

/// Measures the loop's time per stage. Each iteration of the loop enters the stage Audio exactly once, which
/// counts the iterations.
class StageTimer {
 public:
    explicit StageTimer(Instant now) : window_start_(now), last_switch_(now) {}

    void enter(LoopStage stage, Instant now);
    /// Adds the statistics of the pacer's thread.
    void add(const VideoPacer::Totals& pacer);

    /// Returns the log message for this period, and starts the next one.
    std::string summary(Instant now);

 private:
    static constexpr auto kStages = static_cast<std::size_t>(LoopStage::End);

    void add_elapsed_time(Instant now);

    Instant window_start_;
    Instant last_switch_;
    std::array<std::uint64_t, kStages> stage_us_{};
    std::uint64_t pace_sleep_us_ = 0;
    std::uint64_t sent_bytes_ = 0;
    std::uint64_t iterations_ = 0;
    LoopStage current_ = LoopStage::Other;
};

/// Counts the frames in each step. The loop changes the counters directly; add() adds those of the pacer.
struct FpsWindow {
    explicit FpsWindow(Instant now) : window_start(now) {}

    std::uint64_t received = 0;   ///< from the capture
    std::uint64_t paced_out = 0;  ///< skipped to keep the frame rate
    std::uint64_t submitted = 0;  ///< to the encoder
    std::uint64_t encoded = 0;
    std::uint64_t collect_none = 0;  ///< number of times that the encoder returned no frame
    std::uint64_t collect_none_us = 0;
    std::uint64_t queued = 0;  ///< passed to the pacer
    std::uint64_t sent = 0;
    std::uint64_t send_failed = 0;
    Instant window_start;

    void add(const VideoPacer::Totals& pacer);
    /// Returns the log message for this period, and starts the next one.
    std::string summary(Instant now);
    /// Logs the remaining counts at the end of a session, if there are any.
    void log_remaining(Instant now);
};

}  // namespace quillomar::host
