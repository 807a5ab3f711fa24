#pragma once

#include <optional>

#include "client/bridge/session_records.h"

/// The mode of a remote display, and whether it has switched to a requested one.
namespace quillomar::app {

namespace bridge = client::bridge;

/// Hidpi: the display has more pixels than its nominal size.
enum class ResolutionVariant { Hidpi, OneToOne };

struct DisplayModeSnapshot {
    int width = 0;
    int height = 0;
    std::optional<ResolutionVariant> variant = {};
    int pixel_width = 0;  ///< size of the stream; 0 if the variant isn't known
    int pixel_height = 0;
    bool inferred = false;  ///< true if the variant was derived from the list of modes
    bool operator==(const DisplayModeSnapshot&) const = default;
};
std::optional<DisplayModeSnapshot> current_display_mode(const bridge::SupportedResolutions& report);

/// Returns false if the report answers an older request than `last`. Otherwise, sets `last` to the report's
/// number. Requests are numbered from 1 to 65535, and then from 1 again.
bool accept_supported_resolutions(const bridge::SupportedResolutions& report, int& last);

/// A request to switch a remote display to another mode.
struct DisplayModeRequest {
    int width = 0;
    int height = 0;
    ResolutionVariant variant{};
    bool restore = false;  ///< requests the original mode; the size and the variant are ignored
    int number = 0;        ///< 0 for a host that doesn't report which request it answers
};
enum class ResolutionOutcome { None, Refused, Unconfirmed };
/// Returns `None` if the display has switched, or std::nullopt if the report doesn't answer the request.
std::optional<ResolutionOutcome> settle_display_resolution_request(
    const DisplayModeRequest& request, const bridge::SupportedResolutions& report);

}  // namespace quillomar::app
