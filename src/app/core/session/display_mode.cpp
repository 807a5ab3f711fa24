#include "app/core/session/display_mode.h"

namespace quillomar::app {
namespace {

using bridge::SupportedResolutions;

/// Returns the variant of all modes with the current size, or std::nullopt if both variants exist.
std::optional<ResolutionVariant> only_variant(const SupportedResolutions& report) {
    bool hidpi = false, one_to_one = false;
    for (const auto& mode : report.modes) {
        if (mode.width != report.current_width || mode.height != report.current_height) continue;
        (mode.hidpi ? hidpi : one_to_one) = true;
    }
    if (hidpi == one_to_one) return std::nullopt;
    return hidpi ? ResolutionVariant::Hidpi : ResolutionVariant::OneToOne;
}

bool original_restored(const SupportedResolutions& report) {
    if (report.original_width < 1 || report.original_height < 1) return true;
    return report.current_width == report.original_width && report.current_height == report.original_height &&
           (!report.current_hidpi || !report.original_hidpi || report.current_hidpi == report.original_hidpi);
}

bool matches_requested_mode(const DisplayModeRequest& request, const SupportedResolutions& report) {
    const auto current = current_display_mode(report);
    return current && current->width == request.width && current->height == request.height &&
           (!report.current_hidpi || current->variant == request.variant);
}

}  // namespace

std::optional<DisplayModeSnapshot> current_display_mode(const SupportedResolutions& report) {
    if (report.current_width <= 0 || report.current_height <= 0) return std::nullopt;
    DisplayModeSnapshot mode{.width = report.current_width, .height = report.current_height};
    if (report.current_hidpi && report.current_pixel_width > 0 && report.current_pixel_height > 0) {
        mode.variant = *report.current_hidpi ? ResolutionVariant::Hidpi : ResolutionVariant::OneToOne;
        mode.pixel_width = report.current_pixel_width;
        mode.pixel_height = report.current_pixel_height;
        return mode;
    }
    mode.variant = only_variant(report);
    mode.inferred = mode.variant.has_value();
    const int scale = !mode.variant ? 0 : *mode.variant == ResolutionVariant::Hidpi ? 2 : 1;
    mode.pixel_width = scale * mode.width;
    mode.pixel_height = scale * mode.height;
    return mode;
}

bool accept_supported_resolutions(const SupportedResolutions& report, int& last) {
    const int number = report.request_id;
    if (number == 0) return last == 0;
    constexpr int kNumbers = 65535, kNewest = 32767;
    const int ahead = ((number - last) % kNumbers + kNumbers) % kNumbers;
    if (last != 0 && number != last && (ahead < 1 || ahead > kNewest)) return false;
    last = number;
    return true;
}

std::optional<ResolutionOutcome> settle_display_resolution_request(const DisplayModeRequest& request,
                                                                   const SupportedResolutions& report) {
    const bool done = request.restore ? original_restored(report) : matches_requested_mode(request, report);
    if (request.number != 0) {
        if (report.request_id != request.number) return std::nullopt;
        return done ? ResolutionOutcome::None : ResolutionOutcome::Refused;
    }
    return done ? std::optional(ResolutionOutcome::None) : std::nullopt;
}

}  // namespace quillomar::app
