#pragma once

#include "base/socket_address.h"
#include "protocol/relay/pop_directory.h"

namespace quillomar::transport {

/// The relays that this build knows, and no others. Which they are is told to CMake
/// (cmake/relay_directory.cmake).
protocol::PopDirectoryPayload builtin_directory();

/// The one with this address, if we know it.
std::optional<protocol::PopEndpoint> builtin_relay_at(const base::SocketAddress& address);

/// Those that hosts and controllers may use, in the directory's order.
std::vector<protocol::PopEndpoint> enabled_pops(const protocol::PopDirectoryPayload& directory);

}  // namespace quillomar::transport
