#pragma once

#include "codec/video_encoder.h"

namespace quillomar::codec {

/// For VP9 and VP8. The configuration has been checked.
std::expected<std::unique_ptr<VideoEncoder>, CodecError> create_libvpx_encoder(const EncoderConfig& config);

}  // namespace quillomar::codec
