#pragma once

#include <string>
#include <string_view>

#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// The daemon: serves controllers at this address until the process is ended. Once an update has replaced its
/// program, it becomes the new one as soon as nobody is connected. Returns only when it can't start, with the
/// reason.
std::string run_daemon(std::string_view bind_address, BackendKind backend);

}  // namespace quillomar::host
