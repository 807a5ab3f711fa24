#pragma once

#include <memory>
#include <optional>

#include "base/tcp_stream.h"

namespace quillomar::pop {

/// The TCP connection of a host that was waiting for a controller.
struct WaitingHost {
    base::TcpStream stream;
    /// slots in the relay's connection pools, released with the last copy
    std::shared_ptr<const void> slots;
};

/// The functions that the TCP relay provides for the rest of the server. Thread-safe. This base class is for
/// relays without TCP.
class TcpRelay {
 public:
    virtual ~TcpRelay() = default;

    /// Returns the attach nonce of the host connection that waits for this connection id.
    virtual std::optional<std::uint64_t> waiting_host(std::uint64_t /*connection_id*/) { return {}; }
    /// Removes and returns this connection, or returns std::nullopt if it was replaced or no longer exists.
    virtual std::optional<WaitingHost> take_waiting_host(std::uint64_t /*connection_id*/,
                                                         std::uint64_t /*attach_nonce*/) {
        return {};
    }
    /// Closes the waiting connections and the running sessions of a host that has left.
    virtual void purge(std::uint64_t /*connection_id*/) {}
};

}  // namespace quillomar::pop
