#pragma once

#include "codec/video_encoder.h"

namespace quillomar::codec {

/// Creates an encoder for VP9 or VP8. The configuration must be valid.
std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_libvpx_encoder(const EncoderConfig& config);

}  // namespace quillomar::codec
