#include "platform/captured_frame.h"

#include <algorithm>

namespace quillomar::platform {
namespace {

constexpr std::size_t kMaxParts = 64;

}  // namespace

bool contains(const DirtyRect& outer, const DirtyRect& inner) {
    return inner.x >= outer.x && inner.y >= outer.y && inner.x + inner.width <= outer.x + outer.width &&
           inner.y + inner.height <= outer.y + outer.height;
}

DirtyRect bounding_rect(std::span<const DirtyRect> parts) {
    if (parts.empty()) return {};
    std::uint32_t left = parts.front().x, top = parts.front().y, right = 0, bottom = 0;
    for (const DirtyRect& part : parts) {
        left = std::min(left, part.x);
        top = std::min(top, part.y);
        right = std::max(right, part.x + part.width);
        bottom = std::max(bottom, part.y + part.height);
    }
    return {.x = left, .y = top, .width = right - left, .height = bottom - top};
}

void add_dirty_rect(std::vector<DirtyRect>& parts, const DirtyRect& more) {
    if (std::ranges::any_of(parts, [&](const DirtyRect& part) { return contains(part, more); })) return;
    std::erase_if(parts, [&](const DirtyRect& part) { return contains(more, part); });
    if (parts.size() == kMaxParts) parts = {bounding_rect(parts)};
    parts.push_back(more);
}

void CapturedFrame::merge_skipped_changes(const CapturedFrame& skipped) {
    if (pixels == skipped.pixels) {  // the display hasn't changed since the skipped frame
        dirty_rects = skipped.dirty_rects;
        changed_from = skipped.changed_from;
        return;
    }
    if (!changes_since(skipped.pixels.get()) || !skipped.dirty_rects) {
        dirty_rects.reset();
        return;
    }
    for (const DirtyRect& part : *skipped.dirty_rects) add_dirty_rect(*dirty_rects, part);
    changed_from = skipped.changed_from;
}

}  // namespace quillomar::platform
