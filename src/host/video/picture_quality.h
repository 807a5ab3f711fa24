#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "codec/encoder_settings.h"
#include "codec/size_fitting.h"
#include "host/video/path_monitor.h"

namespace quillomar::host {

/// Controls the quality of a session's video. It is as good as the controller has requested, but lower while
/// the network loses many packets or has a queue.
class PictureQuality {
 public:
    static constexpr float kMinRatio = 0.15F;
    static constexpr float kMaxRatio = 2.0F;

    PictureQuality(codec::Size size, Instant now, float ratio_floor);

    /// Call this before each frame. Adjusts the quality every three seconds, and returns the new settings.
    /// `fps` is only used for the log.
    std::optional<codec::EncoderSettings> tick(Instant now, const PathCondition& path, codec::Size size,
                                               std::uint32_t fps);
    codec::EncoderSettings set_target_ratio(codec::Size size, float ratio);
    void restart_from(float ratio, const codec::EncoderSettings& settings);

    float ratio() const { return ratio_; }
    const codec::EncoderSettings& settings() const { return settings_; }
    /// Returns the settings, limited to the bandwidth. See QosController::encoder_settings() for `still` and
    /// `scaled`.
    codec::EncoderSettings limited_settings(const BandwidthEstimator& bandwidth, bool still,
                                            bool scaled) const;

 private:
    codec::EncoderSettings settings_;
    float ratio_ = codec::kInitialQualityRatio;
    float preset_max_ = codec::kInitialQualityRatio;
    float ratio_floor_;
    Instant next_adjust_at_;
};

}  // namespace quillomar::host
