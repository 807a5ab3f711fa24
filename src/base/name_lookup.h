#pragma once

#include <expected>
#include <string>
#include <vector>

#include "base/io_error.h"
#include "base/socket_address.h"

namespace quillomar::base {

/// The addresses of "HOST:PORT", where HOST is a name or an address itself. A name may take the system's
/// resolver seconds: not for a thread that others wait for.
std::expected<std::vector<SocketAddress>, IoError> look_up(const std::string& host_and_port);

/// The first IPv4 address.
std::expected<SocketAddress, IoError> look_up_ipv4(const std::string& host_and_port);

}  // namespace quillomar::base
