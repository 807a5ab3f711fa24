#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>

#include "base/clock.h"
#include "base/video_codec.h"

namespace quillomar::client {

/// Measures a rate in windows of two seconds.
class RateWindow {
 public:
    explicit RateWindow(Instant start) : started_at_(start) {}

    /// Returns true if a window has ended.
    bool add(std::uint64_t amount, Instant now);
    /// Returns the rate per second. Until the first window has ended, returns the average since the session's
    /// start.
    double rate(std::uint64_t total, Duration session_age, Instant now) const;
    double last_rate() const { return last_rate_; }

 private:
    Instant started_at_;
    std::uint64_t amount_ = 0;
    double last_rate_ = 0;
};

/// Counts the decisions of the ReferenceOrderGate.
struct GateCounts {
    std::uint64_t held = 0;
    std::uint64_t dropped = 0;
    std::uint64_t give_ups = 0;
    std::uint64_t flushed = 0;  ///< frames dropped because the gate gave up
};

/// Statistics of a session's video since its start.
struct VideoCounts {
    std::uint64_t packets_received = 0;  ///< packets of the video channel
    std::uint64_t bytes_received = 0;
    std::uint64_t packets_accepted = 0;         ///< packets of the video channel that could be decrypted
    std::uint64_t packets_sent = 0;             ///< highest sequence number so far, except for repairs
    std::uint64_t repair_requested_chunks = 0;  ///< each chunk is counted once
    std::uint64_t repair_messages = 0;
    std::uint64_t frames_incomplete = 0;
    std::uint64_t frames_assembled = 0;
    std::uint64_t dropped_awaiting_keyframe = 0;
    std::uint64_t dropped_queue_full = 0;
    GateCounts gate;
    std::uint64_t frames_decoded = 0;
    /// decoded, but replaced by a newer frame before they were retrieved
    std::uint64_t frames_superseded = 0;
    std::uint64_t frames_delivered = 0;
    std::uint64_t decoder_issues = 0;
    std::uint64_t keepalives_sent = 0;
    std::uint64_t downlink_stalls = 0;

    std::optional<VideoCodec> codec;  ///< codec of the last assembled frame
    std::uint32_t width = 0;          ///< size of the last decoded frame
    std::uint32_t height = 0;
    Duration last_decode_time{};
    Duration smoothed_decode_time{};
    std::optional<Duration> round_trip;  ///< latest sample; half of it is used as the one-way latency
    std::string last_decoder_issue;

    /// Returns how many chunks were requested again because they got lost. A busy host sends the end of a
    /// frame so late that it is requested, too, but then, no sequence number is missing.
    std::uint64_t lost_chunks() const {
        return std::min(repair_requested_chunks, packets_sent - std::min(packets_sent, packets_accepted));
    }
};

/// Statistics for the user interface.
struct VideoRuntimeStats {
    VideoCounts counts;
    double decoded_fps = 0;
    double bitrate_kbps = 0;
    double loss_percent = 0;
    Duration mean_decode_time{};
    std::optional<Duration> since_last_video;
    Duration session_age{};
    std::uint64_t frames_in_progress = 0;
    std::uint64_t chunks_in_progress = 0;
    std::uint64_t decode_queue = 0;
};

/// Counters of the I/O thread, from which it creates VideoRuntimeStats.
struct VideoRuntimeCounters {
    explicit VideoRuntimeCounters(Instant start) : started_at(start), received_bytes(start), decoded(start) {}

    Instant started_at;
    VideoCounts counts;
    RateWindow received_bytes;
    RateWindow decoded;
    Duration total_decode_time{};
    std::optional<Instant> last_video_at;

    VideoRuntimeStats snapshot(Instant now) const;
};

}  // namespace quillomar::client
