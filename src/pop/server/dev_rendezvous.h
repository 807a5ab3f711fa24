#pragma once

#include <map>
#include <span>
#include <string>

#include "base/result.h"
#include "base/socket_address.h"

namespace quillomar::pop {

/// Answers rendezvous requests from a fixed list, without signatures. For tests on a single machine.
struct DevRendezvous {
    base::SocketAddress bind;
    std::string region;
    std::map<std::string, base::SocketAddress> hosts;

    static std::expected<DevRendezvous, std::string> parse(std::span<const std::string> arguments);
    std::string answer(ByteView datagram) const;
    /// Serves requests. Returns only if an error occurs.
    std::string run() const;
};

}  // namespace quillomar::pop
