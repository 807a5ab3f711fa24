#pragma once

#include "codec/h26x_library.h"

namespace quillomar::codec {

/// Returns true if libavcodec can encode H.265.
bool has_x265();
/// Creates an H.265 encoder. has_x265() must be true.
OpenedH26xLibrary open_x265(const EncoderConfig& config);

}  // namespace quillomar::codec
