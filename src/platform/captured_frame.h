#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "platform/capture_types.h"

namespace quillomar::platform {

/// A changed part of a frame, in its pixels.
struct DirtyRect {
    std::uint32_t x;
    std::uint32_t y;
    std::uint32_t width;
    std::uint32_t height;
    DEBUG_FIELDS(DirtyRect, x, y, width, height)
};

bool contains(const DirtyRect& outer, const DirtyRect& inner);
/// The smallest part with all of these in it.
DirtyRect around(std::span<const DirtyRect> parts);
/// Adds another changed part to the others. Of many it makes fewer and larger ones.
void join(std::vector<DirtyRect>& parts, const DirtyRect& more);

/// One picture of a display. The pixels are shared and never change, so a frame is cheap to copy and to keep.
struct CapturedFrame {
    std::shared_ptr<const Bytes> pixels;  ///< Bgra8: B, G, R, A; rows from top to bottom without gaps
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    PixelFormat format = PixelFormat::Bgra8;
    std::uint64_t captured_at_us = 0;
    /// Absent: nothing is known about changes, the whole frame counts as changed.
    std::optional<std::vector<DirtyRect>> dirty_rects;
    std::optional<std::pair<std::int32_t, std::int32_t>> cursor_position;
    /// The pixels that have changed into these. Only their name: they may be gone.
    const Bytes* changed_from = nullptr;

    /// What has changed since the viewer saw these pixels; nothing when that isn't known.
    const std::vector<DirtyRect>* changes_since(const Bytes* seen) const {
        return dirty_rects && changed_from == seen ? &*dirty_rects : nullptr;
    }
    /// Takes over the changes of the frame before, which nobody will see.
    void replace(const CapturedFrame& skipped);
};

}  // namespace quillomar::platform
