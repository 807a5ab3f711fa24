#include "host/desktop/supported_resolutions.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <tuple>

namespace quillomar::host {
namespace {

using platform::DisplayMode;
using protocol::SupportedResolutionsBody;

constexpr std::size_t kMaxModes = 187;  // maximum that fits into one frame
constexpr std::size_t kMaxModesWithPixels = 118;

constexpr bool fits(std::uint32_t value) { return value <= std::numeric_limits<std::uint16_t>::max(); }
constexpr std::uint16_t clamped(std::uint32_t value) {
    return static_cast<std::uint16_t>(
        std::min<std::uint32_t>(value, std::numeric_limits<std::uint16_t>::max()));
}

/// Returns equal keys for modes that are treated as the same one.
auto sort_key(const DisplayMode& mode) {
    return std::tuple(mode.width, mode.height, clamped(mode.refresh_hz), !is_hidpi(mode));
}

/// Returns the priority of a mode; lower values are offered first. The current and the original size come
/// first, then those closest to a common size, then all others from the largest to the smallest.
std::pair<int, std::uint32_t> rank(const DisplayMode& mode, const DisplayMode& current,
                                   const OriginalDisplayModeBackup& original) {
    constexpr std::pair<int, int> kUsualSizes[] = {{3840, 2160}, {3008, 1692}, {2560, 1600},
                                                   {2560, 1440}, {1920, 1080}, {1280, 720}};
    constexpr int kNear = 1800;
    const auto has_size_of = [&](const auto& other) {
        return mode.width == other.width && mode.height == other.height;
    };
    const std::uint32_t smallness = ~(mode.width * mode.height);
    if (has_size_of(current) || has_size_of(original)) return {0, smallness};

    int distance = std::numeric_limits<int>::max();
    for (const auto& [width, height] : kUsualSizes) {
        distance = std::min(distance, std::abs(static_cast<int>(mode.width) - width) +
                                          10 * std::abs(static_cast<int>(mode.height) - height));
    }
    if (distance <= kNear) return {1, static_cast<std::uint32_t>(distance)};
    return {2, smallness};
}

}  // namespace

SupportedResolutionsBody supported_resolutions(std::span<const DisplayMode> modes, const DisplayMode& current,
                                               const OriginalDisplayModeBackup& original,
                                               std::uint8_t display_index, std::uint16_t request) {
    std::vector<DisplayMode> offered;
    std::ranges::copy_if(modes, std::back_inserter(offered), [](const DisplayMode& mode) {
        return fits(mode.width) && fits(mode.height) && fits(mode.pixel_width) && fits(mode.pixel_height);
    });
    std::ranges::stable_sort(offered, {}, sort_key);
    const auto repeated = std::ranges::unique(offered, {}, sort_key);
    offered.erase(repeated.begin(), repeated.end());

    const bool with_pixels = fits(current.pixel_width) && fits(current.pixel_height);
    if (const std::size_t max_modes = with_pixels ? kMaxModesWithPixels : kMaxModes;
        offered.size() > max_modes) {
        std::ranges::stable_sort(offered, {},
                                 [&](const DisplayMode& mode) { return rank(mode, current, original); });
        offered.resize(max_modes);
        std::ranges::sort(offered, {}, sort_key);
    }

    SupportedResolutionsBody body{.display_index = display_index,
                                  .modes = {},
                                  .original_width = clamped(original.width),
                                  .original_height = clamped(original.height),
                                  .current_width = clamped(current.width),
                                  .current_height = clamped(current.height),
                                  .pixels = {}};
    if (with_pixels) {
        body.pixels = {.current = {clamped(current.pixel_width), clamped(current.pixel_height)},
                       .current_hidpi = is_hidpi(current),
                       .original_hidpi = original.prefer_hidpi,
                       .display_request_seq = request,
                       .modes = {}};
    }
    for (const DisplayMode& mode : offered) {
        body.modes.push_back(
            {clamped(mode.width), clamped(mode.height), clamped(mode.refresh_hz), is_hidpi(mode)});
        if (body.pixels)
            body.pixels->modes.push_back({clamped(mode.pixel_width), clamped(mode.pixel_height)});
    }
    return body;
}

}  // namespace quillomar::host
