#include "pop/source_prefix.h"

namespace quillomar::pop {

std::uint64_t source_prefix(const base::IpAddress& source) {
    const base::IpAddress ip = source.unmapped();
    std::uint64_t prefix = ip.is_v4() ? 4 : 6;
    for (const std::uint8_t octet : ip.octets().first(ip.is_v4() ? 3 : 6)) prefix = prefix << 8 | octet;
    return prefix;
}

}  // namespace quillomar::pop
