#include "host/daemon/display_report.h"

#include <fmt/format.h>

#include <cmath>
#include <optional>

namespace quillomar::host {
namespace {

using platform::DisplayHardware;

/// Returns the display's pixel density relative to 72 dots per inch. Adapters without a display report
/// invented sizes, which result in whole numbers.
std::optional<double> density(const DisplayHardware& display) {
    constexpr double kPixelsPerMm = 2.835;  // equals 72 dots per inch
    if (display.width_mm <= 0 || display.height_mm <= 0) return std::nullopt;
    return display.pixel_width / display.width_mm / kPixelsPerMm;
}

bool is_whole(double ratio) { return std::round(ratio) >= 1 && std::abs(ratio - std::round(ratio)) < 0.01; }

}  // namespace

std::string display_report(std::span<const DisplayHardware> displays) {
    if (displays.empty()) return "display-report: no displays reported (this is itself worth knowing)\n";
    std::string report = "== quillomar-host display-report ==\n";
    int placeholders = 0;
    for (const DisplayHardware& display : displays) {
        const auto ratio = density(display);
        const bool nameless = display.vendor == 0 && display.model == 0 && display.serial == 0;
        const bool placeholder = !display.builtin && nameless && (!ratio || is_whole(*ratio));
        placeholders += placeholder;
        report += fmt::format(
            "display {}: {}x{}px {:.0f}x{:.0f}mm vendor={:#x} model={:#x} serial={:#x} modes={} builtin={} "
            "active={} "
            "online=true asleep={} main={} edid={} placeholder={}\n",
            display.number, display.pixel_width, display.pixel_height, display.width_mm, display.height_mm,
            display.vendor, display.model, display.serial, display.modes, display.builtin, display.active,
            display.asleep, display.main, ratio && !is_whole(*ratio), placeholder);
    }
    return report +
           fmt::format("-- {} display(s), {} classified as placeholder --\n", displays.size(), placeholders);
}

}  // namespace quillomar::host
