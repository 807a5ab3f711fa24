#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "base/clock.h"
#include "host/video/video_pacer.h"

/// Where the time of a session's stream loop goes, and how many frames pass each step. Printed once a second.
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
};

/// The loop's time by stage. The loop enters the stage Audio once in each round.
class StageTimer {
 public:
    explicit StageTimer(Instant now) : window_start_(now), last_switch_(now) {}

    void enter(LoopStage stage, Instant now);
    /// What the pacer's thread did meanwhile.
    void add(const VideoPacer::Totals& pacer);

    /// The window's text for the log; the next window begins.
    std::string summary(Instant now);

 private:
    static constexpr std::size_t kStages = 11;

    void charge(Instant now);

    Instant window_start_;
    Instant last_switch_;
    std::array<std::uint64_t, kStages> stage_us_{};
    std::uint64_t pace_sleep_us_ = 0;
    std::uint64_t sent_bytes_ = 0;
    std::uint64_t iterations_ = 0;
    LoopStage current_ = LoopStage::Other;
};

/// The frames of a window, by step. The loop counts, add() takes what the pacer counted.
struct FpsWindow {
    explicit FpsWindow(Instant now) : window_start(now) {}

    std::uint64_t received = 0;   ///< from the capture
    std::uint64_t paced_out = 0;  ///< left out to keep the frame rate
    std::uint64_t submitted = 0;  ///< to the encoder
    std::uint64_t encoded = 0;
    std::uint64_t collect_none = 0;  ///< times that the encoder had nothing ready
    std::uint64_t collect_none_us = 0;
    std::uint64_t queued = 0;  ///< for the pacer
    std::uint64_t sent = 0;
    std::uint64_t send_failed = 0;
    Instant window_start;

    void add(const VideoPacer::Totals& pacer);
    /// The window's text for the log; the next window begins.
    std::string summary(Instant now);
    /// Logs the rest at the end of a session, if there is any.
    void final_partial(Instant now);
};

}  // namespace quillomar::host
