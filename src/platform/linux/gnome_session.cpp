#include "platform/linux/gnome_session.h"

#include <linux/input-event-codes.h>

#include <algorithm>

#include "base/child_process.h"
#include "base/files.h"
#include "base/poll.h"
#include "platform/linux/bus_screen_lock.h"

namespace quillomar::platform {
namespace {

using namespace capture_error;

constexpr Duration kTimeout = 5s;
constexpr BusObject kRemoteDesktop{"org.gnome.Mutter.RemoteDesktop", "/org/gnome/Mutter/RemoteDesktop",
                                   "org.gnome.Mutter.RemoteDesktop"};
constexpr BusObject kScreenCast{"org.gnome.Mutter.ScreenCast", "/org/gnome/Mutter/ScreenCast",
                                "org.gnome.Mutter.ScreenCast"};

constexpr BusObject kBus{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};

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

bool turn_on_gnome_displays() {
    constexpr std::int32_t kOn = 0;
    auto bus = Bus::session();
    const BusObject properties{kGnomeDisplayConfig.service, kGnomeDisplayConfig.path,
                               "org.freedesktop.DBus.Properties"};
    return bus &&
           ask(*bus, properties, "Set", "ssv", kGnomeDisplayConfig.interface, "PowerSaveMode", "i", kOn);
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
    if (!bus) return false;
    const auto answer = ask(*bus, kBus, "NameHasOwner", "s", kRemoteDesktop.service);
    int running = 0;
    return answer && sd_bus_message_read(answer->get(), "b", &running) > 0 && running != 0;
}

std::expected<std::shared_ptr<GnomeSession>, CaptureError> GnomeSession::start(std::uint32_t display,
                                                                               std::uint32_t frame_rate) {
    TRY(const std::vector<GnomeDisplay> displays, gnome_displays());
    const auto found =
        std::ranges::find(displays, display, [](const GnomeDisplay& each) { return each.display.number; });
    if (found == displays.end()) return fail(DeviceUnavailable{"the display is gone"});
    auto bus = Bus::session();
    if (!bus) return fail(DeviceUnavailable{"no desktop"});
    std::shared_ptr<GnomeSession> session(new GnomeSession(*std::move(bus), *found));
    TRY_DO(session->open(frame_rate));
    return session;
}

/// Blocks until GNOME answers. Other threads can use the session in the meantime. Errors mean that there is
/// no desktop, or that it is closing.
template <typename... Arguments>
std::expected<BusMessage, CaptureError> GnomeSession::call(const BusObject& object, const char* method,
                                                           const char* types, Arguments... arguments) {
    std::unique_lock lock(bus_lock_);
    const auto call = bus_.start_call(object, method, kTimeout, types, arguments...);
    wait_until(lock, [&] { return call->answer.has_value(); });
    if (!call->answer) return fail(DeviceUnavailable{std::string(method) + ": the connection is lost"});
    auto& answer = *call->answer;
    if (!answer) return fail(DeviceUnavailable{std::string(method) + ": " + answer.error().reason});
    return std::move(*answer);
}

/// Processes messages until `done` returns true, the connection is lost, or GNOME doesn't answer in time.
/// `done` is called with the lock held, which is released while there is nothing to process.
void GnomeSession::wait_until(std::unique_lock<std::mutex>& lock, const std::function<bool()>& done) {
    constexpr Duration kCheckInterval = 10ms;  // because another thread may process the message
    const Instant deadline = base::monotonic_now() + kTimeout;
    while (bus_.process_events() && !done() && base::monotonic_now() < deadline) {
        lock.unlock();
        (void)base::wait_for_input({bus_.descriptor()}, base::monotonic_now() + kCheckInterval);
        lock.lock();
    }
}

/// Returns the path of a new session, or PermissionDenied while the screen is locked.
std::expected<std::string, CaptureError> GnomeSession::create_session() {
    auto session = call(kRemoteDesktop, "CreateSession", "");
    if (session) return read_path(*session);
    // The error code depends on GNOME's version.
    const bool locked = base::debug(session.error()).find("inhibited") != std::string::npos;
    return fail(locked ? PermissionDenied{CaptureResource::Screen} : std::move(session).error());
}

Outcome<CaptureError> GnomeSession::open(std::uint32_t frame_rate) {
    // GNOME can also report the pointer together with the frames. But then it crashes if the display is
    // turned off, and if there are several displays, it sends only one or two frames per second.
    constexpr std::uint32_t kWithoutPointer = 0;
    TRY(path_, create_session());
    const BusObject properties{kRemoteDesktop.service, path_.c_str(), "org.freedesktop.DBus.Properties"};
    bus_.on_signal(properties, "PropertiesChanged", [this](sd_bus_message* signal) {
        sd_bus_message_skip(signal, "s");
        read_properties(signal);
    });
    TRY(const BusMessage all, call(properties, "GetAll", "s", remote_desktop().interface));
    read_properties(all.get());
    TRY(const BusMessage cast,
        call(kScreenCast, "CreateSession", "a{sv}", 1, "remote-desktop-session-id", "s", id_.c_str()));
    const std::string cast_path = read_path(cast);
    bus_.on_signal({kScreenCast.service, nullptr, "org.gnome.Mutter.ScreenCast.Stream"},
                   "PipeWireStreamAdded",
                   [this](sd_bus_message* signal) { sd_bus_message_read(signal, "u", &pipewire_node_); });
    bus_.on_signal(remote_desktop(), "Closed", [this](sd_bus_message*) { closed_ = true; });
    bus_.on_signal(kGnomeDisplayConfig, "MonitorsChanged",
                   [this](sd_bus_message*) { displays_changed_ = true; });
    bus_.on_signal(kBus, "NameOwnerChanged", [this](sd_bus_message* signal) {
        const char* service = "";
        sd_bus_message_read(signal, "s", &service);
        closed_ |= service == std::string_view(kRemoteDesktop.service);  // GNOME has exited
    });
    std::unique_lock lock(bus_lock_);
    // Both calls are sent together, because GNOME crashes if the display is turned off between them.
    const auto recording = bus_.start_call(
        {kScreenCast.service, cast_path.c_str(), "org.gnome.Mutter.ScreenCast.Session"}, "RecordMonitor",
        kTimeout, "sa{sv}", display_.connector.c_str(), 1, "cursor-mode", "u", kWithoutPointer);
    const auto started = bus_.start_call(remote_desktop(), "Start", kTimeout, "");
    // If the display was turned off at this moment, GNOME only refuses to record it.
    const auto refused = [](const auto& call) { return call->answer && !*call->answer; };
    wait_until(lock,
               [&] { return closed_ || refused(recording) || refused(started) || pipewire_node_ != 0; });
    if (!recording->answer || refused(recording) || pipewire_node_ == 0)
        return fail(DeviceUnavailable{"GNOME records no frames"});
    recording_path_ = read_path(**recording->answer);
    TRY(stream_, GnomeStream::connect(pipewire_node_, frame_rate));
    // GNOME adds the simulated mouse and keyboard at their first use. On a computer without other ones,
    // programs would miss the first clicks and keys. No keyboard layout has this symbol, so nothing is typed.
    constexpr std::uint32_t kNoCharacter = 0x0110FFFF;
    bus_.post(remote_desktop(), "NotifyPointerMotionRelative", "dd", 0.0, 0.0);
    bus_.post(remote_desktop(), "NotifyKeyboardKeysym", "ub", kNoCharacter, 1);
    return {};
}

GnomeSession::~GnomeSession() {
    if (!path_.empty() && bus_.process_events() && !closed_) (void)call(remote_desktop(), "Stop", "");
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

bool GnomeSession::is_open() { return bus_.process_events() && !closed_ && !end_; }

bool GnomeSession::move_pointer(std::int32_t x, std::int32_t y) {
    const double left = (x - display_.display.x) * display_.scale();
    const double top = (y - display_.display.y) * display_.scale();
    return notify("NotifyPointerMotionAbsolute", "sdd", recording_path_.c_str(), left, top);
}

void GnomeSession::Lock::toggle() {
    constexpr Duration kMaxReportDelay = 1s;
    toggled_ = !active();
    toggled_until_ = base::monotonic_now() + kMaxReportDelay;
}

bool GnomeSession::press(std::uint16_t key, bool down) {
    std::lock_guard lock(bus_lock_);
    if (!is_open()) return false;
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
    std::lock_guard ending(end_lock_);
    std::unique_lock lock(bus_lock_);
    if (end_) return end_;
    if (!bus_.process_events() || closed_) {
        lock.unlock();
        CaptureError reason = reason_for_closing();
        lock.lock();
        end_ = std::move(reason);
    } else if (std::exchange(displays_changed_, false)) {
        lock.unlock();
        const auto displays = gnome_displays();
        lock.lock();
        if (!displays) {
            displays_changed_ = true;  // GNOME is too busy to answer, so the next call checks again
        } else if (std::ranges::find(*displays, display_) == displays->end()) {
            // Newer versions of GNOME keep the session open.
            end_ = DeviceUnavailable{"the display has changed"};
        }
    }
    return end_;
}

/// GNOME doesn't report why it closes a session. It does so when the screen is locked, when the recorded
/// display changes, and when the user clicks the icon.
CaptureError GnomeSession::reason_for_closing() {
    const auto new_session = create_session();
    if (!new_session) return new_session.error();
    std::lock_guard lock(bus_lock_);
    if (displays_changed_) return DeviceUnavailable{"the display has changed"};
    return StoppedByUser{};
}

}  // namespace quillomar::platform
