#include "host/video/display_size.h"

#include <algorithm>
#include <string>

#include "base/environment.h"
#include "base/strings.h"

namespace quillomar::host {
namespace {

using codec::Size;

constexpr std::uint32_t kDefaultMaxLongEdge = 2560;

std::uint32_t encodable(std::uint32_t side) {
    return std::clamp((side + 1) & ~1U, codec::kMinSide, codec::kMaxSide);
}

}  // namespace

const DisplayInfo* primary_display(const std::vector<DisplayInfo>& displays) {
    const auto primary = std::ranges::find_if(displays, &DisplayInfo::primary);
    if (primary != displays.end()) return &*primary;
    return displays.empty() ? nullptr : &displays.front();
}

std::optional<PrimaryDisplayGeometry> primary_display_geometry(PlatformBackend& backend) {
    const auto displays = backend.list_displays();
    const DisplayInfo* primary = displays ? primary_display(*displays) : nullptr;
    if (!primary) return std::nullopt;
    return PrimaryDisplayGeometry{
        .id = primary->id,
        .encode = {encodable(primary->pixel_width), encodable(primary->pixel_height)},
        .area = {static_cast<std::uint32_t>(std::max(primary->x, 0)),
                 static_cast<std::uint32_t>(std::max(primary->y, 0)), std::max(primary->width, 1U),
                 std::max(primary->height, 1U)}};
}

std::uint32_t initial_max_long_edge() {
    const std::string text = base::environment("QUILLOMAR_VIDEO_INITIAL_MAX_LONG_EDGE").value_or("");
    const std::uint64_t edge = base::parse_u64(text).value_or(0);
    const bool usable = edge >= codec::kMinSide && edge <= codec::kMaxSide;
    return usable ? static_cast<std::uint32_t>(edge) : kDefaultMaxLongEdge;
}

bool capture_native_enabled() { return base::environment("QUILLOMAR_CAPTURE_NATIVE") != "0"; }

std::optional<Size> normalize_display_request(Size requested) {
    if (std::max(requested.width, requested.height) > codec::kMaxSide) return std::nullopt;
    return Size{std::max(requested.width & ~1U, codec::kMinSide),
                std::max(requested.height & ~1U, codec::kMinSide)};
}

protocol::AckResult answer_to_hint(const protocol::HintBody& hint, Size applied) {
    const Size wanted{hint.logical_width, hint.logical_height};
    if (!normalize_display_request(wanted)) return protocol::AckResult::RejectedInvalid;
    return applied == wanted ? protocol::AckResult::AcceptedExact : protocol::AckResult::AcceptedClamped;
}

}  // namespace quillomar::host
