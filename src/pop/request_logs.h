#pragma once

#include "base/rate_limited_log.h"

namespace quillomar::pop {

/// Log for accepted requests. Only authenticated peers can cause these lines.
extern base::RateLimitedLog granted_log;
/// Log for rejected requests. Any sender can cause these lines.
extern base::RateLimitedLog refused_log;

}  // namespace quillomar::pop
