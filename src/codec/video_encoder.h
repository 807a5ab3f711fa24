#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "base/video_codec.h"
#include "codec/codec_error.h"
#include "codec/encoder_settings.h"
#include "platform/captured_frame.h"

namespace quillomar::codec {

/// One compressed frame.
struct EncodedFrame {
    Bytes data;  ///< empty when the encoder left the frame out: to keep its bitrate, or it adds nothing
    std::uint64_t captured_at_us = 0;  ///< of the frame that it was made from
    bool keyframe = false;             ///< can be decoded without the frames before it
};

/// Compresses the frames of one session, which all have the same size: encode(), then collect(), frame after
/// frame. An error leaves the encoder usable.
class VideoEncoder {
 public:
    virtual ~VideoEncoder() = default;

    virtual Outcome<CodecError> encode(const platform::CapturedFrame& frame) = 0;
    /// The result for the oldest frame that was not collected yet; nothing when there is none.
    virtual std::expected<std::optional<EncodedFrame>, CodecError> collect() = 0;

    /// Makes the next frame a keyframe.
    virtual void request_keyframe() = 0;
    virtual bool keyframe_requested() const = 0;
    /// Has the next frame encoded even if it adds nothing.
    virtual void request_frame() = 0;
    virtual Outcome<CodecError> set_rate_control(const EncoderSettings& settings) = 0;

    /// One line for logs: `libvpx Vp9 (software) i444=false`.
    virtual std::string describe() const = 0;
};

struct EncoderConfig {
    std::uint32_t width;   ///< 16 to 7680, even
    std::uint32_t height;  ///< likewise
    EncoderSettings settings;
    std::uint32_t max_frame_rate = 60;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;  ///< colours at full resolution, VP9 only
};

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_encoder(const EncoderConfig& config);
/// Whether this machine has an encoder for the codec.
bool encoder_available(VideoCodec codec);

}  // namespace quillomar::codec
