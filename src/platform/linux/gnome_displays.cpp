#include "platform/linux/gnome_displays.h"

#include <cmath>
#include <map>

#include "base/crc32c.h"
#include "base/poll.h"

namespace quillomar::platform {
namespace {

using capture_error::DeviceUnavailable;

constexpr Duration kTimeout = 5s;

/// Reads a dictionary. Returns the number with this name, or 0 if it is missing.
std::uint32_t read_number(sd_bus_message* message, std::string_view name, const char* type) {
    std::uint32_t number = 0;
    sd_bus_message_enter_container(message, 'a', "{sv}");
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
        const char* key = "";
        sd_bus_message_read(message, "s", &key);
        if (key == name) {
            sd_bus_message_read(message, "v", type, &number);
        } else {
            sd_bus_message_skip(message, "v");
        }
        sd_bus_message_exit_container(message);
    }
    sd_bus_message_exit_container(message);
    return number;
}

struct Size {
    int width = 0;
    int height = 0;
};

/// Returns the resolution of each active monitor, by connector.
std::map<std::string, Size> read_monitors(sd_bus_message* state) {
    std::map<std::string, Size> sizes;
    sd_bus_message_enter_container(state, 'a', "((ssss)a(siiddada{sv})a{sv})");
    while (sd_bus_message_enter_container(state, 'r', "(ssss)a(siiddada{sv})a{sv}") > 0) {
        const char *connector = "", *vendor = "", *product = "", *serial = "";
        sd_bus_message_read(state, "(ssss)", &connector, &vendor, &product, &serial);
        sd_bus_message_enter_container(state, 'a', "(siiddada{sv})");
        while (sd_bus_message_enter_container(state, 'r', "siiddada{sv}") > 0) {
            Size size;
            sd_bus_message_skip(state, "s");
            sd_bus_message_read(state, "ii", &size.width, &size.height);
            sd_bus_message_skip(state, "ddad");
            if (read_number(state, "is-current", "b") != 0) sizes[connector] = size;
            sd_bus_message_exit_container(state);
        }
        sd_bus_message_exit_container(state);
        sd_bus_message_skip(state, "a{sv}");
        sd_bus_message_exit_container(state);
    }
    sd_bus_message_exit_container(state);
    return sizes;
}

std::vector<GnomeDisplay> read_displays(sd_bus_message* state) {
    sd_bus_message_skip(state, "u");
    const std::map<std::string, Size> monitors = read_monitors(state);

    std::vector<GnomeDisplay> displays;
    std::vector<double> scales;
    sd_bus_message_enter_container(state, 'a', "(iiduba(ssss)a{sv})");
    while (sd_bus_message_enter_container(state, 'r', "iiduba(ssss)a{sv}") > 0) {
        int x = 0, y = 0, primary = 0;
        double scale = 1;
        std::uint32_t transform = 0;
        sd_bus_message_read(state, "iidub", &x, &y, &scale, &transform, &primary);
        sd_bus_message_enter_container(state, 'a', "(ssss)");
        const char *connector = "", *vendor = "", *product = "", *serial = "";
        sd_bus_message_read(state, "(ssss)", &connector, &vendor, &product, &serial);
        while (sd_bus_message_skip(state, "(ssss)") > 0) {  // monitors that show the same
        }
        sd_bus_message_exit_container(state);
        sd_bus_message_skip(state, "a{sv}");
        sd_bus_message_exit_container(state);
        const auto monitor = monitors.find(connector);
        if (monitor == monitors.end()) continue;
        auto [width, height] = monitor->second;
        if (transform % 2 == 1) std::swap(width, height);  // rotated by 90 or 270 degrees
        GnomeDisplay display{.display = {.number = base::crc32c(bytes_of(std::string_view(connector))),
                                         .x = x,
                                         .y = y,
                                         .pixel_width = static_cast<std::uint32_t>(width),
                                         .pixel_height = static_cast<std::uint32_t>(height)},
                             .connector = connector};
        displays.insert(primary ? displays.begin() : displays.end(), std::move(display));
        scales.insert(primary ? scales.begin() : scales.end(), scale);
    }
    sd_bus_message_exit_container(state);

    // Without support for fractional scales, GNOME measures the desktop in pixels.
    constexpr std::uint32_t kInPixels = 2;
    const bool in_pixels = read_number(state, "layout-mode", "u") == kInPixels;
    for (std::size_t i = 0; i < displays.size(); ++i) {
        Display& display = displays[i].display;
        const double scale = in_pixels ? 1 : scales[i];
        display.width = static_cast<std::uint32_t>(std::lround(display.pixel_width / scale));
        display.height = static_cast<std::uint32_t>(std::lround(display.pixel_height / scale));
    }
    return displays;
}

CaptureError explained(const BusError& error) {
    return DeviceUnavailable{"GetCurrentState: " + error.reason};
}

}  // namespace

std::expected<std::vector<GnomeDisplay>, CaptureError> gnome_displays() {
    auto bus = Bus::session();
    if (!bus) return fail(DeviceUnavailable{"no desktop"});
    const auto state = bus->call(kGnomeDisplayConfig, "GetCurrentState", Bus::Start::No, kTimeout, "");
    if (!state) return fail(explained(state.error()));
    return read_displays(state->get());
}

std::expected<std::vector<GnomeDisplay>, CaptureError> GnomeDisplayWatch::displays() {
    constexpr Duration kPatience = 100ms;
    std::lock_guard lock(lock_);
    if (!connect()) return fail(DeviceUnavailable{"no desktop"});
    if (!request_ && std::exchange(changed_, false))
        request_ = bus_->start_call(kGnomeDisplayConfig, "GetCurrentState", kTimeout, "");
    const Instant deadline = base::monotonic_now() + (displays_ ? kPatience : kTimeout);
    while (request_ && !request_->answer && base::monotonic_now() < deadline) {
        (void)base::wait_for_input({bus_->descriptor()}, deadline);
        if (!bus_->process_events()) break;
    }
    if (request_ && request_->answer) {
        const auto state = *std::exchange(request_->answer, std::nullopt);
        request_.reset();
        changed_ |= !state;
        if (state) displays_ = read_displays(state->get());
        if (!displays_) return fail(explained(state.error()));
    }
    if (!displays_) return fail(DeviceUnavailable{"GNOME doesn't answer"});
    return *displays_;
}

/// Returns false if there is no desktop.
bool GnomeDisplayWatch::connect() {
    if (bus_ && bus_->process_events()) return true;
    request_.reset();
    displays_.reset();
    changed_ = true;
    bus_ = Bus::session();
    if (!bus_) return false;
    bus_->on_signal(kGnomeDisplayConfig, "MonitorsChanged", [this](sd_bus_message*) { changed_ = true; });
    bus_->on_signal({"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"},
                    "NameOwnerChanged", [this](sd_bus_message* signal) {
                        const char* service = "";
                        sd_bus_message_read(signal, "s", &service);
                        if (service != std::string_view(kGnomeDisplayConfig.service)) return;
                        displays_.reset();  // GNOME has exited
                        changed_ = true;
                    });
    return true;
}

}  // namespace quillomar::platform
