#pragma once

#include "codec/h26x_library.h"

namespace quillomar::codec {

/// For H.264.
OpenedH26xLibrary open_x264(const EncoderConfig& config);

}  // namespace quillomar::codec
