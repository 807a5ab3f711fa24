#pragma once

#include <memory>
#include <optional>

#include "codec/picture_scaling.h"
#include "host/link/session_end.h"
#include "host/video/capture_restarts.h"
#include "host/video/cursor_sender.h"
#include "host/video/session_video.h"
#include "host/video/stream_statistics.h"
#include "host/video/video_sender.h"

namespace quillomar::host {

/// Turns what the capture delivers into video: the newest picture, as often as the road allows.
class VideoStep {
 public:
    VideoStep(SessionLink& link, SessionVideo& video, VideoSender& sender, StreamStatistics& statistics)
        : link_(link), video_(video), sender_(sender), statistics_(statistics) {}

    /// Takes what was captured since the last call, and sends at most one frame.
    StreamStep run(Instant now);
    /// The controller has connected anew and knows nothing of the pointer.
    void restart() { cursor_ = {}; }
    /// When there will be something to do, even if no new frame comes.
    Instant due() const { return due_; }

    /// The last frame was a keyframe or a large one, or there was none: the picture moves.
    bool dynamic() const { return dynamic_; }

 private:
    StreamStep take_newest(Instant now);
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
    std::optional<Instant> too_small_since_;

    std::shared_ptr<const Bytes> encoded_pixels_;  ///< of the last picture that the encoder got
    Instant encoded_at_;
    Instant changed_at_;  ///< when the encoder got it for the first time
    Instant sent_at_;
    bool pointer_changed_ = false;  ///< since then: the controller shows it with the next picture
    bool dynamic_ = true;
};

}  // namespace quillomar::host
