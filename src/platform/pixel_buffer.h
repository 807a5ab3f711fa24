#pragma once

#include <cstdint>
#include <memory>

#include "base/bytes.h"

namespace quillomar::platform {

/// An image. The pixels are shared and never change, so copying it is cheap.
struct PixelBuffer {
    /// B, G, R, A for each pixel; rows from top to bottom without padding
    std::shared_ptr<const Bytes> bgra;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

}  // namespace quillomar::platform
