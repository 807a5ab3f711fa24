#pragma once

#include <fmt/format.h>

#include "base/hex.h"
#include "base/testing/temporary_folder.h"
#include "controller.h"
#include "platform/testing/virtual_display.h"
#include "program.h"

namespace quillomar::app::testing {

/// A computer with its own desktop, and a host that shares it. Sets DISPLAY to that desktop.
class RemoteComputer {
 public:
    static constexpr std::uint32_t kWidth = 1920, kHeight = 1080;

    RemoteComputer() {
        quillomar::testing::ScopedEnvironment environment;
        environment.set("HOME", home_.path());
        environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "observe");
        environment.set("QUILLOMAR_TRUSTED_CONTROLLER_PUBKEYS_HEX", base::to_hex(controllers_public_key()));
        host_.emplace(std::vector<std::string>{HOST_PROGRAM, "run", "127.0.0.1:0", "--real"});
        const std::string line = host_->line_with("listening=").value_or("");
        id_ = e2e::value_after("host_id=", line);
        address_ = e2e::value_after("listening=", line);
    }

    const std::string& id() const { return id_; }
    std::int64_t connect(Library& library) const { return testing::connect(library, id_, address_); }

    /// Plays a scene on the desktop, by starting this program again. Replaces the previous scene.
    void play(const std::string& scene) {
        quillomar::testing::ScopedEnvironment environment;
        environment.set("DISPLAY", display_name_);
        player_.emplace(std::vector<std::string>{"/proc/self/exe", "scene", scene});
    }

 private:
    quillomar::testing::TemporaryFolder home_;
    quillomar::testing::VirtualDisplay display_{fmt::format("{}x{}x24", kWidth, kHeight)};
    const std::string display_name_ = std::getenv("DISPLAY");
    std::optional<e2e::Program> host_, player_;
    std::string id_, address_;
};

}  // namespace quillomar::app::testing
