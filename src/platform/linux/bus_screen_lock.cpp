#include "platform/linux/bus_screen_lock.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/files.h"
#include "platform/linux/bus.h"
#include "platform/screen_lock.h"

namespace quillomar::platform {
namespace {

constexpr Duration kTimeout = 5s;  ///< timeout for a running program on a busy computer

/// Returns the state from the desktop's screen locker. Each desktop has a different one.
std::optional<bool> locked_by_desktop() {
    auto bus = Bus::session();
    if (!bus) return std::nullopt;
    for (const BusObject& locker : {
             BusObject{"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                       "org.freedesktop.ScreenSaver"},
             BusObject{"org.gnome.ScreenSaver", "/org/gnome/ScreenSaver", "org.gnome.ScreenSaver"},
             BusObject{"org.cinnamon.ScreenSaver", "/org/cinnamon/ScreenSaver", "org.cinnamon.ScreenSaver"},
             BusObject{"org.mate.ScreenSaver", "/org/mate/ScreenSaver", "org.mate.ScreenSaver"},
             BusObject{"org.xfce.ScreenSaver", "/org/xfce/ScreenSaver", "org.xfce.ScreenSaver"},
         }) {
        const auto answer = bus->call(locker, "GetActive", Bus::Start::No, kTimeout, "");
        int locked = 0;
        if (answer && sd_bus_message_read(answer->get(), "b", &locked) > 0) return locked != 0;
    }
    return std::nullopt;
}

}  // namespace

std::optional<bool> locked_by_login_manager() {
    auto bus = Bus::system();
    if (!bus) return std::nullopt;
    const BusObject manager{"org.freedesktop.login1", "/org/freedesktop/login1",
                            "org.freedesktop.login1.Manager"};
    const auto sessions = bus->call(manager, "ListSessions", Bus::Start::No, kTimeout, "");
    if (!sessions || sd_bus_message_enter_container(sessions->get(), 'a', "(susso)") <= 0)
        return std::nullopt;
    std::optional<bool> any_locked;
    const char *id = "", *name = "", *seat = "", *path = "";
    std::uint32_t user = 0;
    while (sd_bus_message_read(sessions->get(), "(susso)", &id, &user, &name, &seat, &path) > 0) {
        if (user != ::getuid()) continue;
        const BusObject session{manager.service, path, "org.freedesktop.DBus.Properties"};
        const auto answer = bus->call(session, "Get", Bus::Start::No, kTimeout, "ss",
                                      "org.freedesktop.login1.Session", "LockedHint");
        int locked = 0;
        if (!answer || sd_bus_message_read(answer->get(), "v", "b", &locked) <= 0) return std::nullopt;
        any_locked = any_locked.value_or(false) || locked != 0;
    }
    return any_locked;
}

bool locks_with_login_screen() {
    auto bus = Bus::session();
    if (!bus) return false;
    const BusObject names{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};
    const auto answer = bus->call(names, "GetConnectionUnixProcessID", Bus::Start::No, kTimeout, "s",
                                  "org.freedesktop.ScreenSaver");
    std::uint32_t locker = 0;
    if (!answer || sd_bus_message_read(answer->get(), "u", &locker) <= 0) return false;
    constexpr std::size_t kMaxName = 16;
    return base::read_text_file(fmt::format("/proc/{}/comm", locker), kMaxName) == "light-locker\n";
}

std::optional<bool> screen_locked() {
    const std::optional<bool> login_manager_state = locked_by_login_manager();
    if (login_manager_state == true) return true;
    const std::optional<bool> desktop_state = locked_by_desktop();
    return desktop_state ? desktop_state : login_manager_state;
}

}  // namespace quillomar::platform
