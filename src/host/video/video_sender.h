#pragma once

#include <cstdint>
#include <memory>

#include "base/rate_limits.h"
#include "codec/video_encoder.h"
#include "host/link/redundancy_policy.h"
#include "host/link/session_end.h"
#include "host/link/session_link.h"
#include "host/video/loop_statistics.h"
#include "host/video/session_video.h"
#include "host/video/video_pacer.h"
#include "protocol/video/video_repair.h"
#include "protocol/video/video_repair_history.h"

namespace quillomar::host {

/// Limits the number of bytes that a session sends per second, regardless of the estimated bandwidth.
class EgressBudget {
 public:
    static constexpr std::uint64_t kBytesPerSecond = 24'000'000;

    explicit EgressBudget(Instant now) : refilled_(now) {}
    bool take(std::size_t bytes, Instant now);

 private:
    double bytes_ = kBytesPerSecond;
    Instant refilled_;
};

/// Splits encoded frames into encrypted packets for the pacer, and sends packets again that the controller
/// has missed. During congestion, drops whole frames until the next keyframe.
class VideoSender {
 public:
    VideoSender(SessionLink& link, std::unique_ptr<VideoPacer> pacer, std::uint64_t relay_backlog_cap,
                Instant now)
        : link_(link), pacer_(std::move(pacer)), relay_backlog_cap_(relay_backlog_cap), budget_(now) {
        pacer_->set_waker(link_.waker);
    }

    /// Returns the number of bytes that were queued for sending, or 0 if the frame was dropped. Records in
    /// `stages` how long each step takes.
    std::expected<std::size_t, SessionEnd> send(SessionVideo& video, const codec::EncodedFrame& frame,
                                                StageTimer& stages, Instant now);
    /// Sends missing chunks again, except for those that the controller has requested only recently or no
    /// longer needs. If the controller can't catch up soon, requests a keyframe instead.
    StreamStep repair(const protocol::VideoRepairNack& nack, SessionVideo& video, Instant now);
    /// Returns how long to wait before the next frame is encoded, so that it is as recent as possible when it
    /// is sent.
    Duration time_until_next_frame(const BandwidthEstimator& bandwidth, Instant now) const;

    /// Call this when the session continues with new keys. Older packets can't be sent again after that.
    void restart(std::unique_ptr<VideoPacer> pacer);

    /// Returns how many bytes can be queued for a relay's TCP connection.
    std::uint64_t backlog_limit(const SessionVideo& video) const;

    bool should_send_audio_twice(const BandwidthEstimator& bandwidth, Instant now) const;

    VideoPacer& pacer() { return *pacer_; }
    std::uint64_t dropped_total() const { return dropped_.total(); }

 private:
    std::uint64_t backlog() const;
    /// Returns the number of bytes that the session has sent or queued.
    std::uint64_t sent_bytes() const { return link_.listener.sent_bytes() + pacer_->queued_bytes(); }
    bool may_send(const SessionVideo& video, const codec::EncodedFrame& frame, Instant now);
    void drop(SessionVideo& video, Instant now);
    bool is_still_queued(const protocol::VideoChunkPacket& chunk) const;
    bool is_too_far_behind(const protocol::VideoRepairNack& nack, const BandwidthEstimator& bandwidth) const;
    Outcome<std::string> add_to_batch(PacketBatch& batch, const protocol::VideoChunkPacket& chunk,
                                      std::uint8_t stream_id, std::string_view what);

    SessionLink& link_;
    std::unique_ptr<VideoPacer> pacer_;
    std::uint64_t relay_backlog_cap_;
    EgressBudget budget_;
    RedundancyPolicy redundancy_;
    protocol::VideoRepairHistory history_;
    base::KeyedRateLimiter repair_limiter_;
    std::uint64_t newest_keyframe_id_ = 0;
    struct {
        std::uint64_t frame_id = 0;
        std::uint64_t bytes = 0;            ///< size of its packets
        std::uint64_t redundant_bytes = 0;  ///< size of the copies and parity packets after them
    } newest_;
    protocol::Frame chunk_frame_;  // its buffers serve every chunk

    bool awaiting_keyframe_ = false;
    Instant paused_until_;  ///< no frame is encoded before this time
    base::LogEveryN dropped_{60};
    base::LogEveryN shed_{1024};
    std::uint64_t refused_total_ = 0;
};

}  // namespace quillomar::host
