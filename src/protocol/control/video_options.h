#pragma once

#include <cstdint>
#include <expected>

#include "base/bytes.h"
#include "base/video_codec.h"
#include "protocol/error.h"

namespace quillomar::protocol {

enum class QualityPreset : std::uint8_t { Best = 1, Balanced = 2, Low = 3, Custom = 4 };

/// The controller's settings for the video.
struct VideoOptionsBody {
    static constexpr std::uint8_t kKeyframe = 0x01;
    static constexpr std::uint8_t kFullChroma = 0x02;

    std::uint8_t flags = 0;
    QualityPreset preset = QualityPreset::Best;
    VideoCodec codec = VideoCodec::Vp9;
    std::uint16_t max_long_edge = 0;  ///< in pixels; 0: no limit
    std::uint16_t ratio_milli = 1000;
    std::uint16_t max_fps_milli = 0;  ///< in thousandths of a frame per second; 0: no limit

    /// Checks the ratio and the longer side. The caller sets flags and frame rate.
    static std::expected<VideoOptionsBody, ProtocolError> make(QualityPreset preset,
                                                               std::uint16_t ratio_milli,
                                                               std::uint16_t max_long_edge, VideoCodec codec);
    std::expected<VideoOptionsBody, ProtocolError> with_flags(std::uint8_t flags) const;

    static std::expected<VideoOptionsBody, ProtocolError> decode(ByteView payload);
    Bytes encode() const;
    DEBUG_FIELDS(VideoOptionsBody, flags, preset, codec, max_long_edge, ratio_milli, max_fps_milli)
};

}  // namespace quillomar::protocol
