#pragma once

#include <cstdint>

#include "base/debug_form.h"

/// Converts the size of a display or of a request to one that can be encoded: both sides are even and within
/// the limits of the encoders.
namespace quillomar::codec {

inline constexpr std::uint32_t kMinSide = 16;
inline constexpr std::uint32_t kMaxSide = 7680;

struct Size {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    DEBUG_FIELDS(Size, width, height)
};

/// Shrinks `size` to fit into `limit`, and keeps its proportions. Returns sizes with a zero side unchanged.
Size fit_size_within(Size size, Size limit);
/// Like fit_size_within(), but returns the size unchanged if `native` is true.
Size fit_capture_size(Size size, Size limit, bool native);

struct LimitedSize {
    Size size;
    bool scaled;
    DEBUG_FIELDS(LimitedSize, size, scaled)
};
/// Shrinks a size if its longer side exceeds `cap`. An odd cap is rounded up, because the video of a display
/// with an odd size is rounded up, too.
LimitedSize limit_long_edge(Size size, std::uint32_t cap);

}  // namespace quillomar::codec
