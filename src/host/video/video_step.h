#pragma once

#include <memory>
#include <optional>

#include "codec/picture_scaling.h"
#include "host/link/session_part.h"
#include "host/video/capture_restarts.h"
#include "host/video/cursor_sender.h"
#include "host/video/session_video.h"
#include "host/video/stream_statistics.h"
#include "host/video/video_sender.h"

namespace quillomar::host {

/// Encodes and sends the latest captured frame, as often as the network permits.
class VideoStep : public SessionPart {
 public:
    VideoStep(SessionLink& link, SessionVideo& video, VideoSender& sender, StreamStatistics& statistics)
        : link_(link), video_(video), sender_(sender), statistics_(statistics) {}

    /// Handles the frames that were captured since the last call, and sends up to one frame.
    StreamStep housekeeping(Instant now) override;
    Instant next_due() const override { return due_; }
    /// Sends a keyframe, and the pointer's shape and position. Measures the new network path.
    void restart(Instant now) override;

    /// Returns true if the picture is changing: the last frame was a keyframe or a large one, or there was
    /// none.
    bool dynamic() const { return dynamic_; }

 private:
    StreamStep receive_frames(Instant now);
    StreamStep restart_capture();
    bool may_encode(const CapturedFrame& frame, Instant now);
    StreamStep check_capture_size(const CapturedFrame& frame, Instant now);
    StreamStep update_quality(Instant now);
    StreamStep encode_and_send(const CapturedFrame& frame, Instant now);
    StreamStep send(const CapturedFrame& frame, const std::optional<codec::EncodedFrame>& encoded,
                    Instant now);
    std::expected<std::optional<codec::EncodedFrame>, SessionEnd> encode(const CapturedFrame& frame,
                                                                         Instant now);

    SessionLink& link_;
    SessionVideo& video_;
    VideoSender& sender_;
    StreamStatistics& statistics_;

    CaptureRestarts restarts_;
    base::FramePacingBucket pacing_;
    codec::FrameScaler scaler_;
    CursorSender cursor_;
    Instant due_;
    Instant size_checked_at_;
    std::optional<Duration> too_small_for_;  ///< without the time in which a new pipeline was being prepared

    std::shared_ptr<const Bytes> encoded_pixels_;  ///< pixels of the last encoded frame
    Instant encoded_at_;
    Instant changed_at_;  ///< time at which they were first encoded
    Instant sent_at_;
    bool pointer_changed_ = false;  ///< the controller shows the change only with the next video frame
    bool dynamic_ = true;
};

}  // namespace quillomar::host
