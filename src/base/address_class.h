#pragma once

#include "base/socket_address.h"

namespace quillomar::base {

// IPv4-mapped IPv6 addresses are treated as IPv4 addresses.

/// Returns true if the address can be reached from the public internet.
bool is_public_ip(const IpAddress& ip);

/// Returns true if the address can be used between computers on the same local network.
bool is_private_lan_ip(const IpAddress& ip);

}  // namespace quillomar::base
