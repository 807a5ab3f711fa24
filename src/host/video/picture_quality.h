#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "codec/encoder_settings.h"
#include "codec/size_fitting.h"
#include "host/video/road_watch.h"

namespace quillomar::host {

/// How good a session's picture is: as good as the controller has asked for, and less while the road loses
/// much or has a queue.
class PictureQuality {
 public:
    static constexpr float kLowestRatio = 0.15F;
    static constexpr float kHighestRatio = 2.0F;

    PictureQuality(codec::Size size, Instant now, float ratio_floor);

    /// Before each frame; every three seconds it judges anew, and returns the settings. `fps`: for the log.
    std::optional<codec::EncoderSettings> tick(Instant now, const RoadCondition& road, codec::Size size,
                                               std::uint32_t fps);
    codec::EncoderSettings set_target_ratio(codec::Size size, float ratio);
    void restart_from(float ratio, const codec::EncoderSettings& settings);

    float ratio() const { return ratio_; }
    const codec::EncoderSettings& settings() const { return settings_; }
    /// The settings as far as the road carries them.
    codec::EncoderSettings settings_on(const RoadEstimate& road, bool still, bool scaled) const;

 private:
    codec::EncoderSettings settings_;
    float ratio_ = codec::kInitialQualityRatio;
    float preset_max_ = codec::kInitialQualityRatio;
    float ratio_floor_;
    Instant next_adjust_at_;
};

}  // namespace quillomar::host
