#pragma once

#include <string>
#include <string_view>

#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// Runs the daemon, which serves controllers at this address until the process is terminated. If an update
/// has replaced the program's file, the process restarts with it as soon as no controller is connected.
/// Returns only if it fails to start, with the reason.
std::string run_daemon(std::string_view bind_address, BackendKind backend);

}  // namespace quillomar::host
