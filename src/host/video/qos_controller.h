#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "host/video/frame_rate.h"
#include "host/video/path_monitor.h"
#include "host/video/picture_quality.h"

namespace quillomar::host {

/// The number of bytes of files that can be sent at a time.
struct FileAllowance {
    std::uint64_t bytes = 0;  ///< sum of all transfers
    /// Sending rate on a slow network, where files use only the bandwidth that other data leaves. 0 on a fast
    /// network, where transfers control their own rate.
    std::uint64_t path_bytes_per_second = 0;
    DEBUG_FIELDS(FileAllowance, bytes, path_bytes_per_second)
};

/// Distributes the bandwidth among the data of a session. During congestion, files are paused immediately,
/// the frame rate decreases with the next frame, and the quality decreases within three seconds. Regardless
/// of these settings, no video frame uses more than the estimated bandwidth. Not thread-safe; used by the
/// stream loop.
class QosController {
 public:
    /// `ratio_floor` is the lowest quality that the controller can request.
    QosController(codec::Size size, Instant now, float ratio_floor)
        : path_monitor_(now), started_at_(now), frame_rate_(now), quality_(size, now, ratio_floor) {}

    /// Returns a probe if one is due: once per second, or more often while the session sends a lot of data.
    /// `sent_bytes` is the number of bytes that the session has sent so far. If they end with a burst,
    /// `burst` describes it.
    std::optional<protocol::TestDelayBody> next_probe(Instant now, std::uint64_t sent_bytes = 0,
                                                      const Burst& burst = {});
    Instant next_due() const { return path_monitor_.next_due(); }
    /// Handles the answer to a probe, even a late one. Returns the current delay in addition to the minimum
    /// round trip, in milliseconds. Returns std::nullopt for other messages.
    std::optional<std::uint32_t> on_probe_reply(const protocol::TestDelayBody& reply, Instant now);
    /// Call this when the session continues over another network path. Discards the measurements of the old
    /// one.
    void reset_path(Instant now, std::uint64_t sent_bytes);

    /// Call this once before each frame is encoded. `dynamic` is true if the previous frame was a keyframe or
    /// a large one, or if there was none. Returns new encoder settings every three seconds.
    std::optional<codec::EncoderSettings> tick(Instant now, codec::Size size, bool dynamic);

    /// Applies a quality that the controller has requested, without delay.
    codec::EncoderSettings set_target_ratio(codec::Size size, float ratio) {
        return quality_.set_target_ratio(size, ratio);
    }
    void set_client_fps_cap(std::uint32_t cap) { frame_rate_.set_client_cap(cap); }
    /// Adopts the settings of a new pipeline.
    void restart_from(float ratio, const codec::EncoderSettings& settings) {
        quality_.restart_from(ratio, settings);
    }

    /// Returns the current encoder settings. `still` is true if the picture hasn't changed: all remaining
    /// bandwidth is then used to sharpen it. `scaled` is true if the video is smaller than the display: text
    /// then moves by fractions of a pixel and looks different each time, which takes more data.
    codec::EncoderSettings encoder_settings(bool still, bool scaled = false) const {
        return quality_.limited_settings(bandwidth(), still, scaled);
    }
    FileAllowance file_allowance(Instant now) const;

    const BandwidthEstimator& bandwidth() const { return path_monitor_.bandwidth(); }
    std::uint32_t fps() const { return frame_rate_.fps(); }
    std::optional<std::uint32_t> client_fps_cap() const { return frame_rate_.client_cap(); }
    float ratio() const { return quality_.ratio(); }
    const codec::EncoderSettings& settings() const { return quality_.settings(); }
    /// Returns the measurements for the log.
    std::string inputs_text(bool dynamic) const;

 private:
    PathMonitor path_monitor_;
    Instant started_at_;
    FrameRate frame_rate_;
    PictureQuality quality_;
};

/// Returns QUILLOMAR_QOS_RATIO_FLOOR, or the lowest possible ratio if it isn't set to a valid value.
float qos_ratio_floor();

}  // namespace quillomar::host
