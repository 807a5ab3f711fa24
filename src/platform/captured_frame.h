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

/// A changed part of a frame, in pixels.
struct DirtyRect {
    std::uint32_t x;
    std::uint32_t y;
    std::uint32_t width;
    std::uint32_t height;
    DEBUG_FIELDS(DirtyRect, x, y, width, height)
};

bool contains(const DirtyRect& outer, const DirtyRect& inner);
/// Returns the smallest rectangle that contains all parts.
DirtyRect bounding_rect(std::span<const DirtyRect> parts);
/// Adds a changed part to the list. If there are too many, replaces them with one that contains all.
void add_dirty_rect(std::vector<DirtyRect>& parts, const DirtyRect& more);

/// One image of a display. The pixels are shared and never change, so copying a frame is cheap.
struct CapturedFrame {
    /// B, G, R, A for each pixel; rows from top to bottom without padding
    std::shared_ptr<const Bytes> pixels;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    PixelFormat format = PixelFormat::Bgra8;
    std::uint64_t captured_at_us = 0;
    /// The parts that differ from `changed_from`. If std::nullopt, the whole frame may have changed.
    std::optional<std::vector<DirtyRect>> dirty_rects;
    std::optional<std::pair<std::int32_t, std::int32_t>> cursor_position;
    /// Identifies the pixels of the previous frame. Don't dereference it, because they may have been freed.
    const Bytes* changed_from = nullptr;

    /// Returns the changes since the frame with the pixels `seen`, or nullptr if they aren't known.
    const std::vector<DirtyRect>* changes_since(const Bytes* seen) const {
        return dirty_rects && changed_from == seen ? &*dirty_rects : nullptr;
    }
    /// Adds the changes of the previous frame to this one. Call if the previous frame is skipped.
    void merge_skipped_changes(const CapturedFrame& skipped);
};

}  // namespace quillomar::platform
