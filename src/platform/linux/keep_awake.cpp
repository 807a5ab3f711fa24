#include "platform/keep_awake.h"

#include <X11/Xlib.h>
#include <X11/extensions/dpms.h>
#include <X11/extensions/scrnsaver.h>

#include "base/poll.h"
#include "base/thread.h"
#include "platform/linux/gnome_session.h"
#include "platform/linux/x_connection.h"

namespace quillomar::platform {
namespace {

constexpr const char* kProgram = "Quillomar";
constexpr const char* kReason = "Quillomar remote host active";
constexpr Duration kTimeout = 5s;
constexpr Duration kPollInterval = 2s;

/// Requests the desktop not to treat the user as idle. The request is valid until the bus is closed.
void inhibit_idle_timer(Bus& bus, const BusObject& keeper) {
    if (keeper.service == std::string_view("org.gnome.SessionManager")) {
        constexpr std::uint32_t kNoWindow = 0, kIdle = 8;
        (void)bus.call(keeper, "Inhibit", Bus::Start::No, kTimeout, "susu", kProgram, kNoWindow, kReason,
                       kIdle);
    } else {
        (void)bus.call(keeper, "Inhibit", Bus::Start::No, kTimeout, "ss", kProgram, kReason);
    }
}

/// Disables the idle timers of desktops. They run in separate programs, which may start later than this one
/// or restart. `bus` remains empty if there is no such desktop.
void hold_off_idle_timers(std::optional<Bus>& bus) {
    bus = Bus::session();
    if (!bus) return;
    constexpr BusObject keepers[] = {
        {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"},
        {"org.freedesktop.PowerManagement.Inhibit", "/org/freedesktop/PowerManagement/Inhibit",
         "org.freedesktop.PowerManagement.Inhibit"},
        {"org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager"},
    };
    for (const BusObject& keeper : keepers) {
        bus->watch(keeper.service, [&bus, keeper] { inhibit_idle_timer(*bus, keeper); });
        inhibit_idle_timer(*bus, keeper);
    }
}

void wake_displays(::Display* server) {
    XForceScreenSaver(server, ScreenSaverReset);
    int events = 0, errors = 0;
    if (DPMSQueryExtension(server, &events, &errors) && DPMSCapable(server))
        DPMSForceLevel(server, DPMSModeOn);
}

/// Disables the X server's own idle timer until the returned connection is closed.
std::optional<XConnection> suspend_screen_saver() {
    auto connection = XConnection::open();
    int events = 0, errors = 0;
    if (!connection || !XScreenSaverQueryExtension(connection->get(), &events, &errors)) return std::nullopt;
    wake_displays(connection->get());
    XScreenSaverSuspend(connection->get(), True);
    if (!connection->sync()) return std::nullopt;
    return *std::move(connection);
}

/// Keeps the displays on until `stop`. Reconnects to the server and the bus, for example after the user has
/// logged out and in again.
void stay_awake(std::optional<XConnection> server, const std::stop_token& stop) {
    std::optional<Bus> bus;
    while (!stop.stop_requested()) {
        if (!server || !server->sync()) server = suspend_screen_saver();
        if (!bus) hold_off_idle_timers(bus);
        if (bus && !bus->process_events()) bus.reset();
        (void)base::wait_for_input({bus ? bus->descriptor() : -1}, base::monotonic_now() + kPollInterval,
                                   stop);
    }
}

class DesktopKeepAwake : public KeepAwake {
 public:
    explicit DesktopKeepAwake(std::optional<XConnection> server)
        : id_(server ? static_cast<std::uint32_t>(server->descriptor()) : 0) {
        auto body = [server = std::move(server)](const std::stop_token& stop) mutable {
            stay_awake(std::move(server), stop);
        };
        if (auto thread = base::Thread::start("keep-awake", std::move(body))) thread_ = *std::move(thread);
    }
    std::uint32_t id() const override { return id_; }

 private:
    const std::uint32_t id_;
    base::Thread thread_;
};

}  // namespace

std::unique_ptr<KeepAwake> keep_displays_awake() {
    auto server = suspend_screen_saver();
    if (!server && !turn_on_gnome_displays()) return nullptr;
    return std::make_unique<DesktopKeepAwake>(std::move(server));
}

}  // namespace quillomar::platform
