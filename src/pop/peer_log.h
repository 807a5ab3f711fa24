#pragma once

#include "base/peer_log.h"

namespace quillomar::pop {

/// What was granted: only whoever proved something causes these lines.
extern base::PeerLog granted_log;
/// What was refused: anybody can cause these.
extern base::PeerLog refused_log;

}  // namespace quillomar::pop
