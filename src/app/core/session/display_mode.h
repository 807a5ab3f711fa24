#pragma once

#include <optional>

#include "client/bridge/session_records.h"

/// The mode that a remote display runs in, and whether one that was asked for has come.
namespace quillomar::app {

namespace bridge = client::bridge;

/// Whether the picture has more pixels than the display's nominal size.
enum class ResolutionVariant { Hidpi, OneToOne };

struct DisplayModeSnapshot {
    int width = 0;
    int height = 0;
    std::optional<ResolutionVariant> variant = {};
    int pixel_width = 0;  ///< as the host streams it; 0 when the variant isn't known
    int pixel_height = 0;
    bool inferred = false;  ///< the variant follows from the list of modes
    bool operator==(const DisplayModeSnapshot&) const = default;
};
std::optional<DisplayModeSnapshot> current_display_mode(const bridge::SupportedResolutions& report);

/// Reports carry the numbers of requests, 1 to 65535 and round again. False for one that is older than
/// `last`, which else becomes the report's number.
bool accept_supported_resolutions(const bridge::SupportedResolutions& report, int& last);

/// What a remote display was asked for.
struct DisplayModeRequest {
    int width = 0;
    int height = 0;
    ResolutionVariant variant{};
    bool restore = false;  ///< the original mode, whatever the size above
    int number = 0;        ///< 0 for a host that doesn't tell which request it answers
};
enum class ResolutionOutcome { None, Refused, Unconfirmed };
/// `None` when the display has done it; nothing when this report doesn't tell.
std::optional<ResolutionOutcome> settle_display_resolution_request(
    const DisplayModeRequest& request, const bridge::SupportedResolutions& report);

}  // namespace quillomar::app
