#pragma once

#include <cstdint>

#include "base/debug_form.h"

/// From the size of a display or a request to one that can be encoded: both sides even and within the
/// encoders' bounds.
namespace quillomar::codec {

inline constexpr std::uint32_t kSmallestSide = 16;
inline constexpr std::uint32_t kLargestSide = 7680;

struct Size {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    DEBUG_FIELDS(Size, width, height)
};

/// Shrinks a size into a limit and keeps its proportions. One with a zero side stays as it is.
Size fit_size_within(Size size, Size limit);
/// The same, unless the native size is wanted: that stays as it is.
Size fit_capture_size(Size size, Size limit, bool native);

struct LimitedSize {
    Size size;
    bool scaled;
    DEBUG_FIELDS(LimitedSize, size, scaled)
};
/// Shrinks a size if its longer side exceeds the cap. An odd cap is rounded up, as the video of an odd
/// display is.
LimitedSize limit_long_edge(Size size, std::uint32_t cap);

}  // namespace quillomar::codec
