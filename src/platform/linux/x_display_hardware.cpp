#include <X11/Xlib.h>
#include <X11/extensions/dpms.h>

#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "platform/display_hardware.h"
#include "platform/linux/gnome_displays.h"
#include "platform/linux/x_screens.h"
#include "platform/linux/xrandr.h"

namespace quillomar::platform {
namespace {

bool is_builtin(std::string_view connector) {
    return std::ranges::any_of(std::initializer_list<std::string_view>{"eDP", "LVDS", "DSI"},
                               [&](auto kind) { return connector.starts_with(kind); });
}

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

/// Converts the three letters of a vendor to the number in the display's EDID. Returns 0 for virtual
/// displays.
std::uint32_t vendor_number(std::string_view letters) {
    if (letters.size() != 3) return 0;
    std::uint32_t number = 0;
    for (const char letter : letters) number = number << 5 | static_cast<std::uint32_t>(letter - 'A' + 1);
    return number;
}

/// Returns the displays of GNOME on Wayland, without their physical sizes, models and serial numbers. Returns
/// an empty list on other Wayland desktops.
std::vector<DisplayHardware> gnome_display_hardware() {
    constexpr Duration kTimeout = 5s;
    constexpr const char* kService = "org.gnome.Mutter.DisplayConfig";
    constexpr const char* kPath = "/org/gnome/Mutter/DisplayConfig";
    auto bus = Bus::session();
    if (!bus) return {};
    const auto active = gnome_displays();
    const auto answer =
        bus->call({kService, kPath, kService}, "GetCurrentState", Bus::Start::No, kTimeout, "");
    const auto power = bus->call({kService, kPath, "org.freedesktop.DBus.Properties"}, "Get", Bus::Start::No,
                                 kTimeout, "ss", kService, "PowerSaveMode");
    if (!active || !answer || !power) return {};
    std::int32_t power_save_mode = 0;
    sd_bus_message_read(power->get(), "v", "i", &power_save_mode);

    std::vector<DisplayHardware> displays;
    sd_bus_message* const state = answer->get();
    sd_bus_message_skip(state, "u");
    sd_bus_message_enter_container(state, 'a', "((ssss)a(siiddada{sv})a{sv})");
    while (sd_bus_message_enter_container(state, 'r', "(ssss)a(siiddada{sv})a{sv}") > 0) {
        const char *connector = "", *vendor = "", *product = "", *serial = "";
        sd_bus_message_read(state, "(ssss)", &connector, &vendor, &product, &serial);
        DisplayHardware display{
            .vendor = vendor_number(vendor), .builtin = is_builtin(connector), .asleep = power_save_mode > 0};
        sd_bus_message_enter_container(state, 'a', "(siiddada{sv})");
        while (sd_bus_message_skip(state, "(siiddada{sv})") > 0) ++display.modes;
        sd_bus_message_exit_container(state);
        sd_bus_message_skip(state, "a{sv}");
        sd_bus_message_exit_container(state);
        const auto shown = std::ranges::find(*active, std::string_view(connector), &GnomeDisplay::connector);
        if (shown != active->end()) {
            display.number = shown->display.number;
            display.pixel_width = shown->display.pixel_width;
            display.pixel_height = shown->display.pixel_height;
            display.active = true;
            display.main = shown == active->begin();
        }
        displays.push_back(display);
    }
    return displays;
}

}  // namespace

std::vector<DisplayHardware> display_hardware() {
    const auto connection = XConnection::open();
    if (!connection || !x_has_desktop(*connection)) return gnome_display_hardware();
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
        DisplayHardware display{.number = x_display_number(name),
                                .width_mm = static_cast<double>(output->mm_width),
                                .height_mm = static_cast<double>(output->mm_height),
                                .pixel_width = crtc ? crtc->width : 0,
                                .pixel_height = crtc ? crtc->height : 0,
                                .modes = static_cast<std::uint32_t>(output->nmode),
                                .builtin = is_builtin(name),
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
