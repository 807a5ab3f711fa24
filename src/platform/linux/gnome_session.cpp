#include "platform/linux/gnome_session.h"

#include <linux/input-event-codes.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "base/child_process.h"
#include "base/crc32c.h"
#include "base/files.h"
#include "base/poll.h"
#include "platform/linux/bus_screen_lock.h"

namespace quillomar::platform {
namespace {

using namespace capture_error;

constexpr Duration kTimeout = 5s;
constexpr BusObject kDisplayConfig{"org.gnome.Mutter.DisplayConfig", "/org/gnome/Mutter/DisplayConfig",
                                   "org.gnome.Mutter.DisplayConfig"};
constexpr BusObject kRemoteDesktop{"org.gnome.Mutter.RemoteDesktop", "/org/gnome/Mutter/RemoteDesktop",
                                   "org.gnome.Mutter.RemoteDesktop"};
constexpr BusObject kScreenCast{"org.gnome.Mutter.ScreenCast", "/org/gnome/Mutter/ScreenCast",
                                "org.gnome.Mutter.ScreenCast"};

constexpr const char* kStreamInterface = "org.gnome.Mutter.ScreenCast.Stream";

/// Calls a method. Errors mean that there is no desktop, or that it is closing.
template <typename... Arguments>
std::expected<BusMessage, CaptureError> ask(Bus& bus, const BusObject& object, const char* method,
                                            const char* types, Arguments... arguments) {
    auto answer = bus.call(object, method, Bus::Start::No, kTimeout, types, arguments...);
    if (!answer) return fail(DeviceUnavailable{std::string(method) + ": " + answer.error().reason});
    return *std::move(answer);
}

std::string read_path(const BusMessage& message) {
    const char* path = "";
    sd_bus_message_read(message.get(), "o", &path);
    return path;
}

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

/// Returns PermissionDenied while the screen is locked.
std::expected<std::string, CaptureError> create_session(Bus& bus) {
    auto session = ask(bus, kRemoteDesktop, "CreateSession", "");
    if (session) return read_path(*session);
    // The error code depends on GNOME's version.
    const bool locked = base::debug(session.error()).find("inhibited") != std::string::npos;
    return fail(locked ? PermissionDenied{CaptureResource::Screen} : std::move(session).error());
}

/// Returns false if the user has turned off the automatic screen lock.
bool gnome_locks_idle_screen() {
    auto program =
        base::ChildProcess::start({"gsettings", "get", "org.gnome.desktop.screensaver", "lock-enabled"},
                                  {.input = "/dev/null", .errors = "/dev/null", .pipe_output = true});
    if (!program) return true;
    constexpr std::size_t kMaxAnswer = 16;
    const auto answer = base::read_file(program->output(), kMaxAnswer);
    program->wait();
    return !answer || text_of(*answer) != "false\n";
}

}  // namespace

std::expected<std::vector<GnomeDisplay>, CaptureError> gnome_displays(Bus& bus) {
    TRY(const BusMessage answer, ask(bus, kDisplayConfig, "GetCurrentState", ""));
    sd_bus_message* const state = answer.get();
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

bool turn_on_gnome_displays() {
    constexpr std::int32_t kOn = 0;
    auto bus = Bus::session();
    const BusObject properties{kDisplayConfig.service, kDisplayConfig.path,
                               "org.freedesktop.DBus.Properties"};
    return bus && ask(*bus, properties, "Set", "ssv", kDisplayConfig.interface, "PowerSaveMode", "i", kOn);
}

void end_blank_gnome_screen() {
    // Ending a blank screen also unlocks it. GNOME doesn't report on the desktop's bus whether it is locked,
    // so all of this must be certain:
    // - The user hasn't locked it. They would have used the mouse or the keyboard right before.
    // - GNOME doesn't lock it on its own, because that could happen right now.
    // - No other program has locked it.
    constexpr std::uint64_t kMinSecondsWithoutInput = 5;
    const BusObject screen{"org.gnome.Shell.ScreenShield", "/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"};
    const BusObject input{"org.gnome.Mutter.IdleMonitor", "/org/gnome/Mutter/IdleMonitor/Core",
                          "org.gnome.Mutter.IdleMonitor"};
    auto bus = Bus::session();
    if (!bus) return;
    const auto blank = ask(*bus, screen, "GetActiveTime", ""), idle = ask(*bus, input, "GetIdletime", "");
    std::uint32_t blank_seconds = 0;
    std::uint64_t idle_ms = 0;
    if (blank) sd_bus_message_read(blank->get(), "u", &blank_seconds);
    if (idle) sd_bus_message_read(idle->get(), "t", &idle_ms);
    if (blank_seconds == 0 || idle_ms / 1000 < blank_seconds + kMinSecondsWithoutInput) return;
    if (!gnome_locks_idle_screen() && locked_by_login_manager() == false)
        (void)ask(*bus, screen, "SetActive", "b", 0);
}

bool GnomeSession::available() {
    auto bus = Bus::session();
    const BusObject peer{kRemoteDesktop.service, kRemoteDesktop.path, "org.freedesktop.DBus.Peer"};
    return bus && ask(*bus, peer, "Ping", "").has_value();
}

std::expected<std::shared_ptr<GnomeSession>, CaptureError> GnomeSession::start() {
    auto bus = Bus::session();
    if (!bus) return fail(DeviceUnavailable{"no desktop"});
    std::shared_ptr<GnomeSession> session(new GnomeSession(*std::move(bus)));
    TRY_DO(session->open());
    return session;
}

Outcome<CaptureError> GnomeSession::open() {
    TRY(path_, create_session(bus_));
    const BusObject properties{kRemoteDesktop.service, path_.c_str(), "org.freedesktop.DBus.Properties"};
    bus_.on_signal(properties, "PropertiesChanged", [this](sd_bus_message* signal) {
        sd_bus_message_skip(signal, "s");
        read_properties(signal);
    });
    TRY(const BusMessage all, ask(bus_, properties, "GetAll", "s", remote_desktop().interface));
    read_properties(all.get());
    TRY(const BusMessage cast,
        ask(bus_, kScreenCast, "CreateSession", "a{sv}", 1, "remote-desktop-session-id", "s", id_.c_str()));
    screen_cast_path_ = read_path(cast);
    bus_.on_signal({kScreenCast.service, nullptr, kStreamInterface}, "PipeWireStreamAdded",
                   [this](sd_bus_message* signal) {
                       sd_bus_message_read(signal, "u", &pipewire_nodes_[sd_bus_message_get_path(signal)]);
                   });
    bus_.on_signal(remote_desktop(), "Closed", [this](sd_bus_message*) { closed_ = true; });
    bus_.on_signal(kDisplayConfig, "MonitorsChanged", [this](sd_bus_message*) {
        displays_changed_ = true;
        displays_.reset();
    });
    bus_.on_signal({"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"},
                   "NameOwnerChanged", [this](sd_bus_message* signal) {
                       const char* service = "";
                       sd_bus_message_read(signal, "s", &service);
                       closed_ |= service == std::string_view(kRemoteDesktop.service);  // GNOME has exited
                   });
    TRY_DO(ask(bus_, remote_desktop(), "Start", ""));
    // GNOME adds the simulated mouse and keyboard at their first use. On a computer without other ones,
    // programs would miss the first clicks and keys. No keyboard layout has this symbol, so nothing is typed.
    constexpr std::uint32_t kNoCharacter = 0x0110FFFF;
    bus_.post(remote_desktop(), "NotifyPointerMotionRelative", "dd", 0.0, 0.0);
    bus_.post(remote_desktop(), "NotifyKeyboardKeysym", "ub", kNoCharacter, 1);
    return {};
}

std::expected<std::vector<GnomeDisplay>, CaptureError> GnomeSession::displays() {
    std::lock_guard lock(bus_lock_);
    if (!bus_.process_events()) return fail(DeviceUnavailable{"no desktop"});
    if (!displays_) {
        TRY(displays_, gnome_displays(bus_));
    }
    return *displays_;
}

std::expected<std::shared_ptr<const GnomeSession::Recording>, CaptureError> GnomeSession::record(
    std::uint32_t number) {
    // GNOME can also report the pointer together with the frames. But then it crashes if the display is
    // turned off, and if there are several displays, it sends only one or two frames per second.
    constexpr std::uint32_t kWithoutPointer = 0;
    std::lock_guard lock(bus_lock_);
    TRY(const std::vector<GnomeDisplay> displays, gnome_displays(bus_));
    const auto display =
        std::ranges::find(displays, number, [](const GnomeDisplay& each) { return each.display.number; });
    if (display == displays.end()) return fail(DeviceUnavailable{"the display is gone"});
    for (const auto& recording : recordings_) {
        if (recording.use_count() == 1 && recording->display == *display) return recording;
    }
    TRY(const BusMessage created,
        ask(bus_, {kScreenCast.service, screen_cast_path_.c_str(), "org.gnome.Mutter.ScreenCast.Session"},
            "RecordMonitor", "sa{sv}", display->connector.c_str(), 1, "cursor-mode", "u", kWithoutPointer));
    const std::string path = read_path(created);
    TRY_DO(ask(bus_, {kScreenCast.service, path.c_str(), kStreamInterface}, "Start", ""));
    const Instant deadline = base::monotonic_now() + kTimeout;
    while (bus_.process_events() && !closed_ && !pipewire_nodes_.contains(path) &&
           base::monotonic_now() < deadline) {
        (void)base::wait_for_input({bus_.descriptor()}, deadline);
    }
    if (!pipewire_nodes_.contains(path)) return fail(DeviceUnavailable{"GNOME records no frames"});
    return recordings_.emplace_back(std::make_shared<const Recording>(*display, path, pipewire_nodes_[path]));
}

GnomeSession::~GnomeSession() {
    if (!path_.empty() && bus_.process_events() && !closed_) (void)ask(bus_, remote_desktop(), "Stop", "");
}

void GnomeSession::read_properties(sd_bus_message* message) {
    sd_bus_message_enter_container(message, 'a', "{sv}");
    while (sd_bus_message_enter_container(message, 'e', "sv") > 0) {
        const char* name = "";
        sd_bus_message_read(message, "s", &name);
        if (name == std::string_view("SessionId")) {
            const char* id = "";
            sd_bus_message_read(message, "v", "s", &id);
            id_ = id;
        } else if (name == std::string_view("CapsLockState")) {
            caps_lock_.read_report(message);
        } else if (name == std::string_view("NumLockState")) {
            num_lock_.read_report(message);
        } else {
            sd_bus_message_skip(message, "v");
        }
        sd_bus_message_exit_container(message);
    }
    sd_bus_message_exit_container(message);
}

bool GnomeSession::move_pointer(std::int32_t x, std::int32_t y) {
    if (end()) return false;
    std::lock_guard lock(bus_lock_);
    if (recordings_.empty()) return false;
    // The position is relative to a recording, but can be on another display.
    const auto& [origin, path, node] = *recordings_.front();
    return bus_.post(remote_desktop(), "NotifyPointerMotionAbsolute", "sdd", path.c_str(),
                     (x - origin.display.x) * origin.scale(), (y - origin.display.y) * origin.scale());
}

void GnomeSession::Lock::toggle() {
    constexpr Duration kMaxReportDelay = 1s;
    toggled_ = !active();
    toggled_until_ = base::monotonic_now() + kMaxReportDelay;
}

bool GnomeSession::press(std::uint16_t key, bool down) {
    if (end()) return false;
    std::lock_guard lock(bus_lock_);
    if (pressed_keys_[key] == down) return true;
    pressed_keys_[key] = down;
    if (down && key == KEY_CAPSLOCK) caps_lock_.toggle();
    if (down && key == KEY_NUMLOCK) num_lock_.toggle();
    return bus_.post(remote_desktop(), "NotifyKeyboardKeycode", "ub", std::uint32_t{key}, int{down});
}

bool GnomeSession::is_pressed(std::uint16_t key) {
    std::lock_guard lock(bus_lock_);
    return pressed_keys_[key];
}

bool GnomeSession::is_locked(std::uint16_t key) {
    std::lock_guard lock(bus_lock_);
    return (key == KEY_CAPSLOCK ? caps_lock_ : num_lock_).active();
}

std::optional<CaptureError> GnomeSession::end() {
    std::lock_guard lock(bus_lock_);
    if (end_) return end_;
    if (!bus_.process_events() || closed_) {
        end_ = reason_for_closing();
    } else if (std::exchange(displays_changed_, false) && !displays_are_unchanged()) {
        end_ = DeviceUnavailable{"a display has changed"};  // newer versions of GNOME keep the session open
    }
    return end_;
}

/// GNOME doesn't report why it closes a session. It does so when the screen is locked, when a recorded
/// display changes, and when the user clicks the icon.
CaptureError GnomeSession::reason_for_closing() {
    const auto new_session = create_session(bus_);
    (void)bus_.process_events();
    if (!new_session) return new_session.error();
    if (displays_changed_) return DeviceUnavailable{"a display has changed"};
    return StoppedByUser{};
}

bool GnomeSession::displays_are_unchanged() {
    const auto displays = gnome_displays(bus_);
    return displays && std::ranges::all_of(recordings_, [&](const auto& recording) {
               return std::ranges::find(*displays, recording->display) != displays->end();
           });
}

}  // namespace quillomar::platform
