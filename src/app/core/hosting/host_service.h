#pragma once

#include <QString>
#include <filesystem>

namespace quillomar::app {

/// Returns the name of the host daemon's service for `launchctl`.
QString host_service_name();

/// Returns the file with the service's settings. It exists while remote control of this computer is allowed.
std::filesystem::path host_service_file();

/// Starts the host daemon if remote control of this computer is allowed, but the daemon hasn't been started
/// since the login. The package may have been removed and installed again in the meantime. Doesn't block.
void start_allowed_host();

}  // namespace quillomar::app
