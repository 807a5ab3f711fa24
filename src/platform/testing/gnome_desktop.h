#pragma once

#include <csignal>
#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "platform/testing/child_program.h"
#include "platform/testing/message_bus.h"

namespace quillomar::testing {

/// Runs a GNOME desktop on Wayland with virtual displays until it is destroyed: only the display server,
/// without GNOME's panels and lock screen. Sets DISPLAY to the X server for programs that don't support
/// Wayland.
class GnomeDesktop {
 public:
    explicit GnomeDesktop(const std::string& size = "640x480", int displays = 1) {
        environment_.set("HOME", folder_.string());
        // Makes GNOME crash if it uses released memory.
        environment_.set("MALLOC_PERTURB_", "165");
        environment_.set("G_SLICE", "always-malloc");
        allow_x_servers();
        start_pipewire();
        const std::filesystem::path ready = folder_ / "ready";
        // The last command ends with GNOME, even if GNOME is killed.
        const std::string report = "echo $PPID $DISPLAY $XAUTHORITY > " + ready.string() + ".new && mv " +
                                   ready.string() + ".new " + ready.string() +
                                   " && exec tail --pid=$PPID -f /dev/null";
        std::vector<std::string> command{"mutter", "--headless", "--wayland"};
        for (int i = 0; i < displays; ++i) command.insert(command.end(), {"--virtual-monitor", size});
        command.insert(command.end(), {"--", "sh", "-c", report});
        display_server_.emplace(command);
        wait_for(ready);
        std::string display, authority;
        std::ifstream(ready) >> process_ >> display >> authority;
        environment_.set("DISPLAY", display);
        environment_.set("XAUTHORITY", authority);
    }

    /// Simulates a logout.
    void end() { display_server_->end(); }

    /// Sends a signal such as SIGSTOP to the display server.
    void signal(int number) const { ::kill(std::stoi(process_), number); }

    void restart_pipewire() {
        session_manager_.reset();
        pipewire_.reset();
        std::filesystem::remove(folder_ / "pipewire-0");
        start_pipewire();
    }

    /// Returns the number of files, connections and buffers that the display server has open.
    std::ptrdiff_t open_files() const {
        return std::distance(std::filesystem::directory_iterator("/proc/" + process_ + "/fd"), {});
    }

 private:
    /// Creates the folder for the sockets of X servers. If GNOME creates it, not all users can write to it,
    /// and GNOME refuses to use it the next time.
    static void allow_x_servers() {
        const std::filesystem::path folder = "/tmp/.X11-unix";
        std::filesystem::create_directory(folder);
        std::error_code belongs_to_another_user;
        std::filesystem::permissions(folder, std::filesystem::perms::all | std::filesystem::perms::sticky_bit,
                                     belongs_to_another_user);
    }

    void start_pipewire() {
        pipewire_.emplace(std::vector<std::string>{"pipewire"});
        wait_for(folder_ / "pipewire-0");
        session_manager_.emplace(std::vector<std::string>{"wireplumber"});
    }

    static void wait_for(const std::filesystem::path& file) {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (!std::filesystem::exists(file)) {
            if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("GNOME doesn't start");
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }

    MessageBus bus_;
    const std::filesystem::path folder_ = std::getenv("XDG_RUNTIME_DIR");  // set by MessageBus
    ScopedEnvironment environment_;
    std::optional<ChildProgram> pipewire_;
    std::optional<ChildProgram> session_manager_;
    std::optional<ChildProgram> display_server_;
    std::string process_;
};

}  // namespace quillomar::testing
