#pragma once

#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "platform/testing/child_program.h"
#include "platform/testing/message_bus.h"

namespace quillomar::testing {

/// Runs a GNOME desktop on Wayland with a virtual display until it is destroyed: only the display server,
/// without GNOME's panels and lock screen. Sets DISPLAY to the X server for programs that don't support
/// Wayland.
class GnomeDesktop {
 public:
    explicit GnomeDesktop(const std::string& size = "640x480") {
        const std::filesystem::path folder = std::getenv("XDG_RUNTIME_DIR");  // set by MessageBus
        environment_.set("HOME", folder.string());
        pipewire_.emplace(std::vector<std::string>{"pipewire"});
        wait_for(folder / "pipewire-0");
        session_manager_.emplace(std::vector<std::string>{"wireplumber"});
        const std::filesystem::path ready = folder / "ready";
        const std::string report = "echo $DISPLAY $XAUTHORITY > " + ready.string() + ".new && mv " +
                                   ready.string() + ".new " + ready.string() + " && exec sleep infinity";
        display_server_.emplace(std::vector<std::string>{
            "mutter", "--headless", "--wayland", "--virtual-monitor", size, "--", "sh", "-c", report});
        wait_for(ready);
        std::string display, authority;
        std::ifstream(ready) >> display >> authority;
        environment_.set("DISPLAY", display);
        environment_.set("XAUTHORITY", authority);
    }

    /// Simulates a logout.
    void end() { display_server_->end(); }

 private:
    static void wait_for(const std::filesystem::path& file) {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!std::filesystem::exists(file)) {
            if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("GNOME doesn't start");
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }

    MessageBus bus_;
    ScopedEnvironment environment_;
    std::optional<ChildProgram> pipewire_;
    std::optional<ChildProgram> session_manager_;
    std::optional<ChildProgram> display_server_;
};

}  // namespace quillomar::testing
