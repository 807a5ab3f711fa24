#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

/// The daemon as a service of the person who is logged in: it starts with the login, and again when it fails.
/// The errors are texts for that person.
namespace quillomar::host {

/// Where controllers expect a host.
inline constexpr std::string_view kDefaultAddress = "0.0.0.0:21230";

/// What isn't given stays as the last install had it.
struct LaunchAgentOptions {
    std::optional<std::string> listen_address = {};
    bool real_desktop = false;
    bool print_only = false;                 ///< shows what would be done
    std::vector<std::string> settings = {};  ///< "KEY=VALUE", for the daemon's environment
    Duration patience = 15s;                 ///< with a daemon that doesn't start
};
/// Makes a service of the program that runs this, in place of an earlier one. When it doesn't start, there is
/// no service.
Outcome<std::string> install_launch_agent(const LaunchAgentOptions& options);

Outcome<std::string> uninstall_launch_agent(bool print_only);

}  // namespace quillomar::host
