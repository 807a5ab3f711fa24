#pragma once

#include "codec/h26x_library.h"

namespace quillomar::codec {

/// For H.265, by way of libavcodec.
bool has_x265();
/// Only where there is one.
OpenedH26xLibrary open_x265(const EncoderConfig& config);

}  // namespace quillomar::codec
