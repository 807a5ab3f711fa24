#pragma once

#include <expected>
#include <string>
#include <vector>

#include "base/io_error.h"
#include "base/socket_address.h"

namespace quillomar::base {

/// Resolves "HOST:PORT", where HOST is a name or an address. Blocks for seconds if the system's resolver is
/// slow.
std::expected<std::vector<SocketAddress>, IoError> look_up(const std::string& host_and_port);

/// Like look_up(), but returns only the first IPv4 address.
std::expected<SocketAddress, IoError> look_up_ipv4(const std::string& host_and_port);

}  // namespace quillomar::base
