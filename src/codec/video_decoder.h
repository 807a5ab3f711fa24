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

/// Decompresses the frames of one stream in their order.
class VideoDecoder {
 public:
    virtual ~VideoDecoder() = default;

    /// The picture; nothing when the frame shows none.
    virtual std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) = 0;
};

/// Decodes on the caller's thread. `rebuilds`: H.264 and H.265 charge it whenever the stream changes its
/// parameters; all decoders of a stream share one.
std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_decoder(
    VideoCodec codec, std::shared_ptr<DecoderBindBudget> rebuilds = std::make_shared<DecoderBindBudget>());
/// Whether this machine has a decoder for the codec.
bool decoder_available(VideoCodec codec);

}  // namespace quillomar::codec
