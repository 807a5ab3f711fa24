#pragma once

namespace quillomar::pop {

/// The side of a tunnel: the relay that has opened the connection, or the one that has accepted it.
enum class TunnelRole { Dialling, Accepting };

}  // namespace quillomar::pop
