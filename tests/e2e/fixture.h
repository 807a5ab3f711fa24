#pragma once

#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/testing/eventually.h"
#include "base/testing/temporary_folder.h"
#include "crypto/suite.h"
#include "platform/testing/test_window.h"
#include "platform/testing/virtual_display.h"
#include "program.h"
#include "screen.h"

namespace quillomar::e2e {

/// Runs quillomar-controller. Blocks until it shows the first video frame or has failed.
class RemoteControl : public Program {
 public:
    RemoteControl(const std::string& host_id, const std::string& address, const std::string& proof)
        : Program({CONTROLLER_PROGRAM, host_id, address, proof}), connect_result(answer()) {}
    /// Connects through a relay that knows the host's address.
    RemoteControl(const std::string& host_id, const std::string& proof)
        : Program({CONTROLLER_PROGRAM, host_id, proof}), connect_result(answer()) {}

    /// Returns "ok", or an error message. Skips log lines of the library.
    std::string answer() {
        while (auto line = next_line(60s)) {  // longer than any command takes
            if (!line->starts_with("    [") && !line->starts_with("[")) return *line;
        }
        return "no answer";
    }
    std::string execute(const std::string& command) {
        send_line(command);
        return answer();
    }

    const std::string connect_result;
};

/// worst_difference() between the screen and a received video frame that is as sharp as compression allows.
constexpr double kSharp = 6;

/// A user's home folder and desktop for one test, without any running programs.
class DesktopTest : public ::testing::Test {
 protected:
    /// Returns the option that gives quillomar-controller this controller's key. The host trusts numbers 1
    /// and 2.
    static std::string key(std::uint8_t number) { return "--key=" + base::to_hex(Bytes(32, number)); }

    DesktopTest() {
        environment_.set("HOME", home_.path());
        environment_.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
        environment_.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", public_key(1) + "," + public_key(2));
        environment_.set("QUILLOMAR_FILE_CONTROLLERS", public_key(1));
        environment_.set("QUILLOMAR_FILE_ROOT", "shared=" + shared_.path().string());
    }

    static std::string public_key(std::uint8_t number) {
        const crypto::Secret32 secret(std::span<const std::uint8_t, 32>(Bytes(32, number)));
        return base::to_hex(crypto::default_suite().ed25519_public_from_secret(secret));
    }

    /// Runs quillomar-host with `arguments`, and returns its output.
    static std::string run_host(std::vector<std::string> arguments, const std::string& input = "") {
        arguments.insert(arguments.begin(), HOST_PROGRAM);
        Program program(arguments);
        if (!input.empty()) program.send_line(input);
        program.finish();
        return program.transcript();
    }

    testing::VirtualDisplay display_{"640x480x24"};
    testing::ScopedEnvironment environment_;
    testing::TemporaryFolder home_;
    testing::TemporaryFolder shared_;  ///< shared with controller 1
};

/// Runs quillomar-host on a desktop that is covered by the window of one program.
class HostTest : public DesktopTest {
 protected:
    static constexpr std::uint32_t kWidth = 640, kHeight = 480;

    HostTest() {
        window.emplace(kWidth, kHeight);
        host.emplace(std::vector<std::string>{HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
        const std::string line = host->line_with("listening=").value_or("");
        host_id = value_after("host_id=", line);
        address = value_after("listening=", line);
    }
    ~HostTest() override {
        if (HasFailure()) std::fputs(host->transcript().c_str(), stderr);
        EXPECT_EQ(host->transcript().find("Sanitizer"), std::string::npos);
    }

    /// Returns worst_difference() once the controller's video is as sharp as `good_enough`, or the smallest
    /// one until the timeout.
    double difference_from_screen(RemoteControl& controller, double good_enough = kSharp) {
        const auto file = home_ / "picture.png";
        double min_difference = 255;
        for (const Instant end = base::monotonic_now() + testing::kTimeout;
             min_difference > good_enough && base::monotonic_now() < end;) {
            Picture picture;
            EXPECT_EQ(controller.execute("save " + file.string()), "ok");
            EXPECT_TRUE(read_png(file, picture));
            min_difference = std::min(min_difference,
                                      worst_difference(picture, screenshot_with_pointer(window->display())));
        }
        return min_difference;
    }

    std::optional<testing::TestWindow> window;
    std::optional<Program> host;
    std::string host_id, address;
};

}  // namespace quillomar::e2e
