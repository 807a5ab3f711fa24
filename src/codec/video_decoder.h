#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "base/video_codec.h"
#include "codec/bind_budget.h"
#include "codec/codec_error.h"
#include "platform/pixel_buffer.h"

namespace quillomar::codec {

using DecodedFrame = platform::PixelBuffer;

/// Decodes the frames of one stream, in order.
class VideoDecoder {
 public:
    virtual ~VideoDecoder() = default;

    /// Returns the decoded picture, or std::nullopt if the frame doesn't show one.
    virtual std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) = 0;
};

/// Creates a decoder that works on the caller's thread. H.264 and H.265 decoders charge `rebuilds` when the
/// stream changes its parameters. All decoders of a stream should share one budget.
std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_decoder(
    VideoCodec codec, std::shared_ptr<DecoderBindBudget> rebuilds = std::make_shared<DecoderBindBudget>());
/// Returns true if this machine has a decoder for the codec.
bool decoder_available(VideoCodec codec);

}  // namespace quillomar::codec
