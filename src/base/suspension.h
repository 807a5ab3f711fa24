#pragma once

#include <stop_token>

#include "base/clock.h"

/// The monotonic clock stands still while the computer is suspended, and the world outside goes on: others
/// forget this computer, and what they have signed expires.
namespace quillomar::base {

/// How long the computer has been suspended since it was started.
Duration time_suspended();

/// Waits for so long, the time for which the computer is suspended included. False when the stop comes first.
bool sleep_through(Duration time, const std::stop_token& stop = {});

}  // namespace quillomar::base
