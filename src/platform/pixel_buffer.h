#pragma once

#include <cstdint>
#include <memory>

#include "base/bytes.h"

namespace quillomar::platform {

/// A picture. The pixels are shared and never change, so it is cheap to copy and to keep.
struct PixelBuffer {
    std::shared_ptr<const Bytes> bgra;  ///< B, G, R, A; rows from top to bottom without gaps
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

}  // namespace quillomar::platform
