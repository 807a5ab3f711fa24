#include "platform/keep_awake.h"

#include <X11/extensions/scrnsaver.h>

#include "base/poll.h"
#include "base/thread.h"
#include "platform/linux/bus.h"
#include "platform/linux/x_connection.h"

namespace quillomar::platform {
namespace {

constexpr const char* kProgram = "Quillomar";
constexpr const char* kReason = "Quillomar remote host active";
constexpr Duration kPatience = 5s;

/// Asks the desktop not to count the person as away. The request holds for as long as the bus stays open.
void inhibit_idle_timer(Bus& bus, const BusObject& keeper) {
    if (keeper.service == std::string_view("org.gnome.SessionManager")) {
        constexpr std::uint32_t kNoWindow = 0, kIdle = 8;
        (void)bus.call(keeper, "Inhibit", Bus::Start::No, kPatience, "susu", kProgram, kNoWindow, kReason,
                       kIdle);
    } else {
        (void)bus.call(keeper, "Inhibit", Bus::Start::No, kPatience, "ss", kProgram, kReason);
    }
}

/// Desktops have idle timers of their own, in programs that may start later than this one, or start again.
void hold_off_idle_timers(const std::stop_token& stop) {
    auto bus = Bus::session();
    if (!bus) return;
    constexpr BusObject keepers[] = {
        {"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver", "org.freedesktop.ScreenSaver"},
        {"org.freedesktop.PowerManagement.Inhibit", "/org/freedesktop/PowerManagement/Inhibit",
         "org.freedesktop.PowerManagement.Inhibit"},
        {"org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager"},
    };
    for (const BusObject& keeper : keepers) {
        bus->watch(keeper.service, [&] { inhibit_idle_timer(*bus, keeper); });
        inhibit_idle_timer(*bus, keeper);
    }
    while (bus->follow() && !stop.stop_requested()) {
        (void)base::wait_for_input({bus->descriptor()}, std::nullopt, stop);
    }
}

class DesktopKeepAwake : public KeepAwake {
 public:
    explicit DesktopKeepAwake(XConnection connection) : connection_(std::move(connection)) {
        auto thread = base::Thread::start("keep-awake", hold_off_idle_timers);
        if (thread) idle_timers_ = *std::move(thread);
    }
    std::uint32_t id() const override { return static_cast<std::uint32_t>(connection_.descriptor()); }

 private:
    const XConnection connection_;  ///< the server's own timer stands still until it closes
    base::Thread idle_timers_;
};

}  // namespace

std::unique_ptr<KeepAwake> keep_displays_awake() {
    auto connection = XConnection::open();
    int events = 0, errors = 0;
    if (!connection || !XScreenSaverQueryExtension(connection->get(), &events, &errors)) return nullptr;
    XScreenSaverSuspend(connection->get(), True);
    if (!connection->done()) return nullptr;
    return std::make_unique<DesktopKeepAwake>(*std::move(connection));
}

}  // namespace quillomar::platform
