#pragma once

#include "base/clock.h"
#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// The `capture-watch` subcommand: captures the main display for a while and counts what arrives; with
/// `wiggle` it moves the pointer meanwhile. Gives the exit status of the process.
int run_capture_watch(BackendKind kind, std::chrono::seconds duration, bool wiggle);

}  // namespace quillomar::host
