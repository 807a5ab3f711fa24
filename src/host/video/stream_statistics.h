#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "base/clock.h"
#include "codec/size_fitting.h"
#include "host/video/loop_statistics.h"
#include "host/video/session_video.h"
#include "platform/captured_frame.h"

namespace quillomar::host {

/// Summary of a session that has sent video.
struct StreamSummary {
    std::string end_reason;
    std::uint64_t frames_sent = 0;
    std::uint64_t wire_bytes = 0;
    std::uint64_t average_encode_us = 0;
    std::uint64_t longest_encode_us = 0;
};

/// The reason why a session failed, as a message for the log.
struct SessionFailure {
    SessionFailure(std::string why, bool was_never_admitted = false)
        : text(std::move(why)), never_admitted(was_never_admitted) {}

    std::string text;
    bool never_admitted;  ///< the controller was never admitted
};
using SessionOutcome = std::expected<StreamSummary, SessionFailure>;

/// Statistics of a session's video, for the log and for the summary at its end.
class StreamStatistics {
 public:
    explicit StreamStatistics(Instant now)
        : stages(now), fps(now), started_(now), last_fresh_(now), window_start_(now) {}

    StageTimer stages;
    FpsWindow fps;

    void downsampled(Duration time);
    void encoded(Duration submit, Duration collect);
    void captured_wait(Duration time) { capture_wait_ += time; }
    void dropped() { ++dropped_; }

    void add(const VideoPacer::Totals& pacer) {
        stages.add(pacer);
        fps.add(pacer);
    }

    /// Records a frame that was passed to the pacer. Logs statistics at intervals.
    void queued(const platform::CapturedFrame& source, const VideoPipeline& pipeline, std::size_t wire_bytes,
                std::uint32_t target_fps, Instant now);

    /// Logs the rates of all steps, and the time that the loop spent in each stage. Call this once per
    /// second.
    void report(const VideoPacer::Totals& pacer, const QosController& qos, bool dynamic, Instant now);
    bool report_due(Instant now) const { return now - fps.window_start >= 1s; }

    /// Call this at the end of the stream. Logs and returns the summary.
    StreamSummary finish(const VideoPacer::Totals& pacer, std::string reason, Instant now);

 private:
    void note_freshness(const platform::CapturedFrame& source, Instant now);

    /// Statistics of durations.
    struct Times {
        std::uint64_t count = 0;
        Duration sum = {};
        Duration longest = {};

        void add(Duration time);
        double average_ms() const;
    };

    Instant started_;
    std::uint64_t frames_ = 0;
    std::uint64_t wire_bytes_ = 0;
    std::uint64_t dropped_ = 0;
    Times submit_;
    Times collect_;
    Times encode_;
    Duration capture_wait_ = {};

    std::optional<std::uint64_t> last_captured_at_us_;
    Instant last_fresh_;

    // Since the last window of frames was logged.
    Instant window_start_;
    std::uint64_t fresh_ = 0;
    std::uint64_t repeated_ = 0;
    Duration longest_without_new_ = {};
    Times downsample_;
};

}  // namespace quillomar::host
