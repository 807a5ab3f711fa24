#pragma once

#include "codec/video_encoder.h"

namespace quillomar::codec {

/// For H.264 and H.265. The configuration has been checked.
std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_h26x_encoder(const EncoderConfig& config);

}  // namespace quillomar::codec
