#pragma once

#include "codec/video_decoder.h"

namespace quillomar::codec {

/// Creates a decoder for VP9 or VP8.
std::expected<std::unique_ptr<VideoDecoder>, CodecError> create_libvpx_decoder(VideoCodec codec);

}  // namespace quillomar::codec
