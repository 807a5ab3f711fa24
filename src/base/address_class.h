#pragma once

#include "base/socket_address.h"

namespace quillomar::base {

// An IPv4 address that arrives mapped into IPv6 counts as the IPv4 address.

/// Whether an address can be reached from the public internet.
bool is_public_ip(const IpAddress& ip);

/// Whether an address is one that computers on the same local network can use for each other.
bool is_private_lan_ip(const IpAddress& ip);

}  // namespace quillomar::base
