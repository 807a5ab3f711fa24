#pragma once

#include <cstdint>

#include "base/socket_address.h"

namespace quillomar::pop {

/// The part of an address that one customer of the internet has: /24 of IPv4, /48 of IPv6.
std::uint64_t source_prefix(const base::IpAddress& source);

}  // namespace quillomar::pop
