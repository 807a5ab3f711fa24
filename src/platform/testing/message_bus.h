#pragma once

#include <fmt/format.h>
#include <systemd/sd-bus.h>

#include <fstream>
#include <functional>
#include <latch>

#include "base/poll.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "base/thread.h"
#include "platform/testing/child_program.h"

namespace quillomar::testing {

/// Runs an empty D-Bus message bus. It serves as both the desktop's and the system's bus until it is
/// destroyed.
class MessageBus {
 public:
    MessageBus() {
        const std::string address = "unix:path=" + (folder_ / "bus").string();
        std::ofstream(folder_ / "bus.conf") << fmt::format(
            "<busconfig><listen>{}</listen><auth>EXTERNAL</auth><policy context='default'>"
            "<allow send_destination='*'/><allow receive_sender='*'/><allow own='*'/></policy></busconfig>",
            address);
        environment_.set("DBUS_SESSION_BUS_ADDRESS", address);
        environment_.set("DBUS_SYSTEM_BUS_ADDRESS", address);
        environment_.set("XDG_RUNTIME_DIR", folder_.path().string());
        start();
    }

    /// Stops the bus. start() starts a new one at the same address.
    void end() { daemon_->end(); }
    void start() {
        daemon_.emplace(std::vector<std::string>{"dbus-daemon", "--nofork", "--nopidfile",
                                                 "--config-file=" + (folder_ / "bus.conf").string()});
        while (!accepts_programs()) {
            if (!daemon_->running()) throw std::runtime_error("dbus-daemon doesn't start");
            ::usleep(1000);
        }
    }

 private:
    /// Checks with a connection, because the socket's file exists earlier.
    static bool accepts_programs() {
        sd_bus* bus = nullptr;
        const bool accepted = sd_bus_open_user(&bus) >= 0;
        sd_bus_close_unref(bus);
        return accepted;
    }

    TemporaryFolder folder_;
    ScopedEnvironment environment_;
    std::optional<ChildProgram> daemon_;
};

/// Simulates a desktop service: registers names on the bus and answers all calls to them.
class BusProgram {
 public:
    /// Answers a call, with sd_bus_reply_method_return() or a similar function.
    using Answer = std::function<int(sd_bus_message* call)>;

    BusProgram(const std::vector<std::string>& names, Answer answer) : answer_(std::move(answer)) {
        std::latch ready(1);
        thread_ = base::Thread::start("bus-program", [&, names](const std::stop_token& stop) {
                      sd_bus* bus = nullptr;
                      sd_bus_open_user(&bus);
                      sd_bus_add_filter(bus, nullptr, on_message, this);
                      for (const std::string& name : names) sd_bus_request_name(bus, name.c_str(), 0);
                      ready.count_down();
                      while (!stop.stop_requested()) {
                          while (sd_bus_process(bus, nullptr) > 0) {
                          }
                          (void)base::wait_for_input({sd_bus_get_fd(bus)}, std::nullopt, stop);
                      }
                      // Closing the connection releases the names only after a delay.
                      for (const std::string& name : names) sd_bus_release_name(bus, name.c_str());
                      sd_bus_flush_close_unref(bus);
                  }).value();
        ready.wait();
    }

 private:
    static int on_message(sd_bus_message* message, void* self, sd_bus_error*) {
        if (!sd_bus_message_is_method_call(message, nullptr, nullptr)) return 0;
        return static_cast<BusProgram*>(self)->answer_(message) < 0 ? 0 : 1;
    }

    Answer answer_;
    base::Thread thread_;
};

/// Simulates the login manager. This user has two sessions: a login over SSH, and a desktop that can be
/// locked. The desktop of another user is always locked.
class LoginManager : public BusProgram {
 public:
    explicit LoginManager(bool locked)
        : BusProgram({"org.freedesktop.login1"}, [=](sd_bus_message* call) {
              constexpr const char *kOther = "/session/1", *kSsh = "/session/2", *kDesktop = "/session/3";
              if (sd_bus_message_is_method_call(call, nullptr, "ListSessions")) {
                  return sd_bus_reply_method_return(call, "a(susso)", 3, "1", ::getuid() + 1, "", "", kOther,
                                                    "2", ::getuid(), "", "", kSsh, "3", ::getuid(), "", "",
                                                    kDesktop);
              }
              const std::string_view session = sd_bus_message_get_path(call);
              return sd_bus_reply_method_return(call, "v", "b",
                                                int{session == kOther || (locked && session == kDesktop)});
          }) {}
};

}  // namespace quillomar::testing
