#include <X11/Xlib.h>
#include <X11/extensions/dpms.h>

#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "platform/display_hardware.h"
#include "platform/linux/x_screens.h"
#include "platform/linux/xrandr.h"

namespace quillomar::platform {
namespace {

bool displays_sleep(::Display* server) {
    int events = 0, errors = 0;
    CARD16 level = DPMSModeOn;
    BOOL enabled = False;
    return DPMSQueryExtension(server, &events, &errors) && DPMSInfo(server, &level, &enabled) && enabled &&
           level != DPMSModeOn;
}

/// Reads the first 128 bytes of the display's EDID, which describe the device.
Bytes read_edid(::Display* server, RROutput output) {
    Atom type = 0;
    int format = 0;
    unsigned long size = 0, left = 0;
    unsigned char* data = nullptr;
    XRRGetOutputProperty(server, output, XInternAtom(server, "EDID", False), 0, 128 / 4, False, False,
                         AnyPropertyType, &type, &format, &size, &left, &data);
    Bytes edid(data, data + (format == 8 ? size : 0));
    if (data) XFree(data);
    return edid;
}

void identify(DisplayHardware& display, const Bytes& edid) {
    constexpr std::size_t kIdentity = 8;
    if (edid.size() < 128) return;
    const auto byte = [&](std::size_t at) { return std::uint32_t{edid[kIdentity + at]}; };
    display.vendor = byte(0) << 8 | byte(1);
    display.model = byte(3) << 8 | byte(2);
    display.serial = byte(7) << 24 | byte(6) << 16 | byte(5) << 8 | byte(4);
}

}  // namespace

std::vector<DisplayHardware> display_hardware() {
    const auto connection = XConnection::open();
    if (!connection) return {};
    ::Display* server = connection->get();
    const Xrandr<XRRScreenResources> resources(XRRGetScreenResourcesCurrent(server, connection->root()));
    if (!resources) return {};
    const RROutput main = XRRGetOutputPrimary(server, connection->root());
    const bool asleep = displays_sleep(server);

    std::vector<DisplayHardware> displays;
    for (const RROutput id : std::span(resources->outputs, static_cast<std::size_t>(resources->noutput))) {
        const Xrandr<XRROutputInfo> output(XRRGetOutputInfo(server, resources.get(), id));
        if (!output || output->connection != RR_Connected) continue;
        const std::string_view name(output->name, static_cast<std::size_t>(output->nameLen));
        const Xrandr<XRRCrtcInfo> crtc(
            output->crtc == None ? nullptr : XRRGetCrtcInfo(server, resources.get(), output->crtc));
        DisplayHardware display{
            .number = x_display_number(name),
            .width_mm = static_cast<double>(output->mm_width),
            .height_mm = static_cast<double>(output->mm_height),
            .pixel_width = crtc ? crtc->width : 0,
            .pixel_height = crtc ? crtc->height : 0,
            .modes = static_cast<std::uint32_t>(output->nmode),
            .builtin = std::ranges::any_of(std::initializer_list<std::string_view>{"eDP", "LVDS", "DSI"},
                                           [&](auto kind) { return name.starts_with(kind); }),
            .active = crtc != nullptr,
            .asleep = asleep,
            .main = id == main};
        identify(display, read_edid(server, id));
        displays.push_back(display);
    }
    // If no display is configured as the main one, the first one is.
    if (main == None && !displays.empty()) displays.front().main = true;
    return displays;
}

}  // namespace quillomar::platform
