#pragma once

#include <cstdint>

#include "base/debug_form.h"
#include "base/result.h"
#include "codec/codec_error.h"

namespace quillomar::codec {

/// How much an encoder may spend on a picture. A higher quantizer means a smaller and coarser one.
struct EncoderSettings {
    std::uint32_t quality_milli = 0;
    std::uint32_t target_bitrate_kbps = 0;
    std::uint32_t min_quantizer = 0;
    std::uint32_t max_quantizer = 0;
    std::uint32_t max_frame_bytes = 0;  ///< or little more, as far as the quantizers allow; 0: no limit
    /// The target bitrate for encoders that keep to max_frame_bytes and leave no bandwidth unused; 0: the
    /// same.
    std::uint32_t full_bitrate_kbps = 0;
    DEBUG_FIELDS(EncoderSettings, quality_milli, target_bitrate_kbps, min_quantizer, max_quantizer,
                 max_frame_bytes, full_bitrate_kbps)
};

/// The quality ratio that a session starts with.
inline constexpr float kInitialQualityRatio = 0.67F;

/// The settings for a picture size at a quality ratio of 0.1 to 2.0; others are held within that.
EncoderSettings encoder_settings_for(std::uint32_t width, std::uint32_t height, float quality_ratio);

/// Whether an encoder can work with them.
Outcome<CodecError> check(const EncoderSettings& settings);

}  // namespace quillomar::codec
