#pragma once

#include <QString>

namespace quillomar::app {

/// Returns the name of the host daemon's service for `launchctl`.
QString host_service_name();

/// Starts the host daemon if remote control of this computer is allowed, but the daemon hasn't been started
/// since the login. The package may have been removed and installed again in the meantime. Doesn't block.
void start_allowed_host();

}  // namespace quillomar::app
