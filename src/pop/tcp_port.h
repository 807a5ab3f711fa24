#pragma once

#include <memory>
#include <optional>

#include "base/tcp_stream.h"

namespace quillomar::pop {

/// The TCP leg of a host that waited for a controller.
struct WaitingHost {
    base::TcpStream stream;
    std::shared_ptr<const void> slots;  ///< its place among the connections, given back with the last owner
};

/// What the TCP relay does for the rest of the server, from any thread. This one is for a relay without TCP.
class TcpRelay {
 public:
    virtual ~TcpRelay() = default;

    /// The attach nonce of the host leg that waits for this connection id.
    virtual std::optional<std::uint64_t> waiting_host(std::uint64_t /*connection_id*/) { return {}; }
    /// Hands that leg over; nothing when another one has taken its place, or it is gone.
    virtual std::optional<WaitingHost> take_waiting_host(std::uint64_t /*connection_id*/,
                                                         std::uint64_t /*attach_nonce*/) {
        return {};
    }
    /// The host left: its waiting legs and running sessions end.
    virtual void purge(std::uint64_t /*connection_id*/) {}
};

}  // namespace quillomar::pop
