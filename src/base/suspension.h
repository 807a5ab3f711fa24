#pragma once

#include <stop_token>

#include "base/clock.h"

/// The monotonic clock stops while the computer is suspended. In the meantime, peers drop their connections
/// to this computer, and signed documents expire.
namespace quillomar::base {

/// Returns for how long the computer has been suspended since it was started.
Duration time_suspended();

/// Blocks for this time, including the time for which the computer is suspended. Returns false if a stop is
/// requested.
bool sleep_including_suspend(Duration time, const std::stop_token& stop = {});

}  // namespace quillomar::base
