/*
 * Applies one factor to both sides, which keeps the proportions except for rounding and for sides
 * that reach a limit.
 */
#include "codec/size_fitting.h"

#include <algorithm>
#include <cmath>

namespace quillomar::codec {
namespace {

double ratio(std::uint32_t part, std::uint32_t whole) { return static_cast<double>(part) / whole; }

std::uint32_t scaled_side(std::uint32_t side, double scale) {
    const auto rounded = static_cast<std::uint64_t>(std::round(side * scale));
    // Clearing the lowest bit turns 769 into 768. Clamping comes last and keeps the result even,
    // since both limits are even.
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(rounded & ~1ULL, kMinSide, kMaxSide));
}

Size scaled(Size size, double scale) {
    return {.width = scaled_side(size.width, scale), .height = scaled_side(size.height, scale)};
}

}  // namespace

Size fit_size_within(Size size, Size limit) {
    // A zero side would otherwise be raised to kMinSide.
    if (size.width == 0 || size.height == 0) return size;
    // The tighter side decides, and 1.0 prevents enlarging.
    return scaled(size, std::min({ratio(std::max(limit.width, kMinSide), size.width),
                                  ratio(std::max(limit.height, kMinSide), size.height), 1.0}));
}

Size fit_capture_size(Size size, Size limit, bool native) {
    return native ? size : fit_size_within(size, limit);
}

LimitedSize limit_long_edge(Size size, std::uint32_t cap) {
    const std::uint32_t longer = std::max(size.width, size.height);
    // A size within the cap is returned as it is, even with an odd side.
    if (longer <= cap + cap % 2) return {.size = size, .scaled = false};
    return {.size = scaled(size, ratio(cap, longer)), .scaled = true};
}

}  // namespace quillomar::codec
