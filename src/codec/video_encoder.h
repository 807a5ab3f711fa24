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

/// An encoded video frame.
struct EncodedFrame {
    Bytes data;  ///< empty if the frame was skipped, to keep the bitrate or because it adds nothing
    std::uint64_t captured_at_us = 0;  ///< capture time of the original frame
    bool keyframe = false;             ///< can be decoded without earlier frames
};

/// Encodes the frames of one session, which all have the same size. Call encode() and then collect() for each
/// frame. The encoder remains usable after an error.
class VideoEncoder {
 public:
    virtual ~VideoEncoder() = default;

    virtual Outcome<CodecError> encode(const platform::CapturedFrame& frame) = 0;
    /// Returns the oldest encoded frame that wasn't collected yet, or std::nullopt if there is none.
    virtual std::expected<std::optional<EncodedFrame>, CodecError> collect() = 0;

    /// Makes the next frame a keyframe.
    virtual void request_keyframe() = 0;
    virtual bool keyframe_requested() const = 0;
    /// Encodes the next frame even if it adds nothing.
    virtual void request_frame() = 0;
    virtual Outcome<CodecError> set_rate_control(const EncoderSettings& settings) = 0;

    /// Returns a line for the log, such as `libvpx Vp9 (software) i444=false`.
    virtual std::string describe() const = 0;
};

struct EncoderConfig {
    std::uint32_t width;   ///< 16 to 7680, even
    std::uint32_t height;  ///< 16 to 7680, even
    EncoderSettings settings;
    std::uint32_t max_frame_rate = 60;
    VideoCodec codec = VideoCodec::Vp9;
    bool full_chroma = false;  ///< colours at full resolution; VP9 only
};

std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_encoder(const EncoderConfig& config);
/// Returns true if this machine has an encoder for the codec.
bool encoder_available(VideoCodec codec);

}  // namespace quillomar::codec
