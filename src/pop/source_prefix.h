#pragma once

#include <cstdint>

#include "base/socket_address.h"

namespace quillomar::pop {

/// Returns the part of an address that identifies a customer of an internet provider: /24 for IPv4, /48 for
/// IPv6.
std::uint64_t source_prefix(const base::IpAddress& source);

}  // namespace quillomar::pop
