#pragma once

#include <cstdint>

#include "base/debug_form.h"
#include "base/result.h"
#include "codec/codec_error.h"

namespace quillomar::codec {

/// Bitrate and quality limits of an encoder. A higher quantizer makes video frames smaller and coarser.
struct EncoderSettings {
    std::uint32_t quality_milli = 0;  ///< quality ratio, in thousandths
    std::uint32_t target_bitrate_kbps = 0;
    std::uint32_t min_quantizer = 0;
    std::uint32_t max_quantizer = 0;
    std::uint32_t max_frame_bytes = 0;  ///< exceeded slightly if the quantizers require it; 0: no limit
    /// Target bitrate for encoders that respect max_frame_bytes and use all of the bandwidth. If it is 0,
    /// they use target_bitrate_kbps.
    std::uint32_t full_bitrate_kbps = 0;
    DEBUG_FIELDS(EncoderSettings, quality_milli, target_bitrate_kbps, min_quantizer, max_quantizer,
                 max_frame_bytes, full_bitrate_kbps)
};

/// Quality ratio at the start of a session.
inline constexpr float kInitialQualityRatio = 0.67F;

/// Returns the settings for a frame size. The quality ratio is clamped to 0.1 to 2.0.
EncoderSettings encoder_settings_for(std::uint32_t width, std::uint32_t height, float quality_ratio);

/// Returns an error if an encoder can't use the settings.
Outcome<CodecError> check(const EncoderSettings& settings);

}  // namespace quillomar::codec
