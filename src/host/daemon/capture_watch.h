#pragma once

#include "base/clock.h"
#include "host/desktop/create_backend.h"

namespace quillomar::host {

/// Runs the `capture-watch` subcommand: captures the main display for `duration` and counts the frames. With
/// `wiggle`, it also moves the pointer. Returns the exit status of the process: 0 if a frame wasn't black, 2
/// if there is no display, 1 otherwise.
int run_capture_watch(BackendKind kind, std::chrono::seconds duration, bool wiggle);

}  // namespace quillomar::host
