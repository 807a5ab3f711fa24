#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

/// Installs the daemon as a service of the current user. It starts at login and is restarted if it fails.
/// Errors are messages for the user.
namespace quillomar::host {

/// Listens on all interfaces, at the port that controllers expect.
inline constexpr std::string_view kDefaultAddress = "0.0.0.0:21230";

/// Options that aren't set keep their values from the last installation.
struct LaunchAgentOptions {
    std::optional<std::string> listen_address = {};
    bool real_desktop = false;
    bool print_only = false;                 ///< only prints what would be done
    std::vector<std::string> settings = {};  ///< "KEY=VALUE" pairs for the daemon's environment
    Duration timeout = 15s;                  ///< timeout for the daemon's start
};
/// Installs the running program as a service and replaces an earlier one. If the daemon doesn't start, the
/// service is unloaded again.
Outcome<std::string> install_launch_agent(const LaunchAgentOptions& options);

Outcome<std::string> uninstall_launch_agent(bool print_only);

/// Lets a controller read the shared folder, and restarts the service. Shares the home folder if no folder is
/// shared yet. `controller` is the controller's public key.
Outcome<std::string> share_files_with(const std::string& controller);

}  // namespace quillomar::host
