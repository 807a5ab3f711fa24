#pragma once

namespace quillomar::pop {

/// Which end of a tunnel a relay is: the one that dialled or the one that accepted.
enum class TunnelRole { Dialling, Accepting };

}  // namespace quillomar::pop
