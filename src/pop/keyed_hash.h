#pragma once

#include <cstdint>
#include <string_view>

#include "base/socket_address.h"

namespace quillomar::pop {

/// Hashes data that peers choose, with a random key per process, so that peers can't cause collisions in hash
/// tables.
struct KeyedHash {
    std::size_t operator()(std::uint64_t number) const noexcept;
    std::size_t operator()(std::string_view text) const noexcept;
    std::size_t operator()(const base::IpAddress& ip) const noexcept { return (*this)(text_of(ip.octets())); }
    std::size_t operator()(const base::SocketAddress& address) const noexcept {
        return (*this)((*this)(address.ip) ^ address.port);
    }
    template <typename First, typename Second>
    std::size_t operator()(const std::pair<First, Second>& pair) const noexcept {
        return (*this)((*this)(pair.first) * 31 + (*this)(pair.second));
    }
};

}  // namespace quillomar::pop
