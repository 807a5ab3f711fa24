#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <chrono>
#include <cstring>
#include <thread>

#include "base/file_descriptor.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "platform/testing/child_program.h"

namespace quillomar::testing {

/// Runs a PulseAudio server with silent outputs until it is destroyed. Sets PULSE_SERVER to its address.
class SoundServer {
 public:
    SoundServer() {
        environment_.set("HOME", folder_.path().string());
        environment_.set("XDG_RUNTIME_DIR", folder_.path().string());
        environment_.set("PULSE_SERVER", "unix:" + socket());
        server_.emplace(std::vector<std::string>{
            "pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
            "--high-priority=no", "--realtime=no", "--load=module-suspend-on-idle timeout=0",
            "--load=module-null-sink sink_name=first rate=48000",
            "--load=module-null-sink sink_name=second rate=44100",
            "--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket()});
        while (!accepts()) {
            if (!server_->running()) throw std::runtime_error("pulseaudio doesn't start");
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }

    /// Stops the server.
    void end() { server_->end(); }

 private:
    std::string socket() const { return (folder_ / "sound").string(); }

    bool accepts() const {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        std::strncpy(address.sun_path, socket().c_str(), sizeof address.sun_path - 1);
        const base::FileDescriptor client(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        return ::connect(client.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    }

    TemporaryFolder folder_;
    ScopedEnvironment environment_;
    std::optional<ChildProgram> server_;
};

}  // namespace quillomar::testing
