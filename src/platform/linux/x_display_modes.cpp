#include "platform/linux/x_display_modes.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "platform/linux/x_screens.h"
#include "platform/linux/xrandr.h"

namespace quillomar::platform {
namespace {

/// A part of the desktop that is shown on one or more outputs. X calls it a CRTC.
struct Crtc {
    RRCrtc id;
    int x, y;
    int width, height;
    RRMode mode;
    Rotation rotation;
    std::vector<RROutput> outputs;

    bool sideways() const { return rotation & (RR_Rotate_90 | RR_Rotate_270); }
    void set_mode(const XRRModeInfo& to) {
        mode = to.id;
        width = static_cast<int>(sideways() ? to.height : to.width);
        height = static_cast<int>(sideways() ? to.width : to.height);
    }
};

std::uint32_t refresh_of(const XRRModeInfo& mode) {
    const double dots = double{1} * mode.hTotal * mode.vTotal;
    return dots > 0 ? static_cast<std::uint32_t>(std::lround(static_cast<double>(mode.dotClock) / dots)) : 0;
}

/// The arrangement of all active CRTCs, including the one that shows the given display.
class Layout {
 public:
    Layout(const XConnection& connection, std::uint32_t display)
        : server_(connection.get()),
          root_(connection.root()),
          resources_(XRRGetScreenResourcesCurrent(server_, root_)) {
        if (!resources_ || !x_has_desktop(connection)) return;
        for (const RRCrtc id : std::span(resources_->crtcs, static_cast<std::size_t>(resources_->ncrtc))) {
            const Xrandr<XRRCrtcInfo> info(XRRGetCrtcInfo(server_, resources_.get(), id));
            if (!info || info->mode == None) continue;
            crtcs_.push_back({.id = id,
                              .x = info->x,
                              .y = info->y,
                              .width = static_cast<int>(info->width),
                              .height = static_cast<int>(info->height),
                              .mode = info->mode,
                              .rotation = info->rotation,
                              .outputs = {info->outputs, info->outputs + info->noutput}});
        }
        if (const auto output = x_output_of(connection, display)) {
            output_.reset(XRRGetOutputInfo(server_, resources_.get(), *output));
        }
    }

    std::optional<DisplayMode> current() const {
        const Crtc* crtc = shown();
        const XRRModeInfo* mode = crtc ? info(crtc->mode) : nullptr;
        return mode ? std::optional(described(*mode, *crtc)) : std::nullopt;
    }

    std::vector<DisplayMode> available() const {
        std::vector<DisplayMode> modes;
        for_each_mode([&](const XRRModeInfo&, const DisplayMode& mode) { modes.push_back(mode); });
        return modes;
    }

    bool set(const DisplayMode& requested) {
        const XRRModeInfo* found = nullptr;
        for_each_mode([&](const XRRModeInfo& candidate, const DisplayMode& mode) {
            if (!found && mode == requested) found = &candidate;
        });
        if (!found) return false;
        const Crtc before = *shown();
        if (found->id == before.mode) return true;
        Crtc after = before;
        after.set_mode(*found);
        return replace(after) || (replace(before), false);
    }

 private:
    const XRRModeInfo* info(RRMode mode) const {
        const std::span all(resources_->modes, static_cast<std::size_t>(resources_->nmode));
        const auto found = std::ranges::find(all, mode, &XRRModeInfo::id);
        return found == all.end() ? nullptr : &*found;
    }

    const Crtc* shown() const {
        if (!output_) return nullptr;
        const auto found = std::ranges::find(crtcs_, output_->crtc, &Crtc::id);
        return found == crtcs_.end() ? nullptr : &*found;
    }

    static DisplayMode described(const XRRModeInfo& mode, Crtc crtc) {
        crtc.set_mode(mode);
        const auto width = static_cast<std::uint32_t>(crtc.width);
        const auto height = static_cast<std::uint32_t>(crtc.height);
        return {.width = width,
                .height = height,
                .pixel_width = width,
                .pixel_height = height,
                .refresh_hz = refresh_of(mode)};
    }

    template <typename Take>
    void for_each_mode(Take&& take) const {
        const Crtc* crtc = shown();
        if (!crtc) return;
        for (const RRMode id : std::span(output_->modes, static_cast<std::size_t>(output_->nmode))) {
            const XRRModeInfo* mode = info(id);
            if (mode && !(mode->modeFlags & (RR_Interlace | RR_DoubleScan)))
                take(*mode, described(*mode, *crtc));
        }
    }

    /// Replaces the CRTC with the same id. The X screen must contain all active CRTCs at any time, so this
    /// one is turned off while the screen is resized.
    bool replace(const Crtc& crtc) {
        *std::ranges::find(crtcs_, crtc.id, &Crtc::id) = crtc;
        int width = 0, height = 0;
        for (const Crtc& each : crtcs_) {
            width = std::max(width, each.x + each.width);
            height = std::max(height, each.y + each.height);
        }
        int min_width = 0, min_height = 0, max_width = 0, max_height = 0;
        XRRGetScreenSizeRange(server_, root_, &min_width, &min_height, &max_width, &max_height);
        if (width > max_width || height > max_height) return false;

        configure(crtc.id, 0, 0, None, RR_Rotate_0, {});
        const int screen = DefaultScreen(server_);
        const auto millimetres = [](int pixels, int old_millimetres, int old_pixels) {
            return std::max(pixels * old_millimetres / std::max(old_pixels, 1), 1);
        };
        XRRSetScreenSize(
            server_, root_, width, height,
            millimetres(width, DisplayWidthMM(server_, screen), DisplayWidth(server_, screen)),
            millimetres(height, DisplayHeightMM(server_, screen), DisplayHeight(server_, screen)));
        return configure(crtc.id, crtc.x, crtc.y, crtc.mode, crtc.rotation, crtc.outputs);
    }

    bool configure(RRCrtc id, int x, int y, RRMode mode, Rotation rotation, std::vector<RROutput> outputs) {
        return XRRSetCrtcConfig(server_, resources_.get(), id, CurrentTime, x, y, mode, rotation,
                                outputs.data(), static_cast<int>(outputs.size())) == RRSetConfigSuccess;
    }

    ::Display* const server_;
    const Window root_;
    const Xrandr<XRRScreenResources> resources_;
    std::vector<Crtc> crtcs_;
    Xrandr<XRROutputInfo> output_;
};

}  // namespace

std::optional<DisplayMode> XDisplayModes::current(std::uint32_t display) {
    const auto connection = XConnection::open();
    return connection ? Layout(*connection, display).current() : std::nullopt;
}

std::vector<DisplayMode> XDisplayModes::available(std::uint32_t display) {
    const auto connection = XConnection::open();
    return connection ? Layout(*connection, display).available() : std::vector<DisplayMode>();
}

bool XDisplayModes::set(std::uint32_t display, const DisplayMode& mode) {
    auto connection = XConnection::open();
    if (!connection) return false;
    bool set = false;
    {
        // Prevents other programs from changing the arrangement in the meantime.
        const XGrabbedServer grabbed(*connection);
        set = Layout(*connection, display).set(mode);
    }
    return connection->sync() && set;
}

}  // namespace quillomar::platform
