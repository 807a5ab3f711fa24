#pragma once

#include "base/peer_log.h"

namespace quillomar::pop {

/// Log for accepted requests. Only authenticated peers can cause these lines.
extern base::PeerLog granted_log;
/// Log for rejected requests. Any sender can cause these lines.
extern base::PeerLog refused_log;

}  // namespace quillomar::pop
