#pragma once

#include "codec/h26x_library.h"

namespace quillomar::codec {

/// Creates an H.264 encoder.
OpenedH26xLibrary open_x264(const EncoderConfig& config);

}  // namespace quillomar::codec
