#pragma once

#include "base/socket_address.h"
#include "protocol/relay/pop_directory.h"

namespace quillomar::transport {

/// Returns the relays that this build knows. CMake sets them (cmake/relay_directory.cmake).
protocol::PopDirectoryPayload builtin_directory();

/// Returns the built-in relay with this address, if there is one.
std::optional<protocol::PopEndpoint> builtin_relay_at(const base::SocketAddress& address);

/// Returns the relays that hosts and controllers may use, in the order of the directory.
std::vector<protocol::PopEndpoint> enabled_pops(const protocol::PopDirectoryPayload& directory);

}  // namespace quillomar::transport
