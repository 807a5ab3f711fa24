#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "codec/codec_error.h"
#include "codec/vpx_codec.h"

namespace quillomar::codec {

/// One picture out of a decoder. The pixels are shared and never change, so it is cheap to copy and to keep.
struct DecodedFrame {
    std::shared_ptr<const Bytes> bgra;  ///< B, G, R, A; rows from top to bottom without gaps
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

/// Decompresses the frames of one stream in their order.
class VideoDecoder {
 public:
    virtual ~VideoDecoder() = default;

    /// The picture; nothing when the frame shows none.
    virtual std::expected<std::optional<DecodedFrame>, CodecError> decode(ByteView frame) = 0;
};

/// Decodes on the caller's thread.
std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_libvpx_decoder(VpxCodec codec);

}  // namespace quillomar::codec
