#pragma once

#include "codec/video_encoder.h"

namespace quillomar::codec {

/// Creates an encoder for H.264 or H.265. The configuration must be valid.
std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_h26x_encoder(const EncoderConfig& config);

}  // namespace quillomar::codec
