#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "pop/federation/spliced_legs.h"
#include "protocol/relay/federation_request.h"
#include "protocol/relay/rendezvous_reply.h"

namespace quillomar::pop {

/// A controller's request that this relay forwards to the host's home relay.
struct EntryAttempt {
    protocol::ZqRv1FedRequest request;
    std::optional<protocol::RendezvousV2Binding> binding;  ///< set for rv=2
    base::SocketAddress source;
    Instant created;
};

namespace tunnel_command {
/// Forward the request to the home relay, and send its answer to the controller.
struct OpenAttempt {
    EntryAttempt attempt;
};
/// The controller has connected: forward its proof, and then its data.
struct JoinController {
    StreamRef stream;
    crypto::Signature proof;
    SplicedLeg leg;
};
struct CloseStream {
    StreamRef stream;
};
/// The HomeStatusProducer has new records.
struct SendHomeStatus {};
}  // namespace tunnel_command

using TunnelCommand = std::variant<tunnel_command::OpenAttempt, tunnel_command::JoinController,
                                   tunnel_command::CloseStream, tunnel_command::SendHomeStatus>;

/// The queue of a running tunnel, for other threads. The channel is closed when the tunnel ends.
struct TunnelConnectionHandle {
    static constexpr std::size_t kMaxCommands = 256;

    std::string region;  ///< region of the peer
    base::Channel<TunnelCommand> commands{kMaxCommands};
};

/// The running tunnels of each region. find() returns the newest one. If it ends, the previous one is used
/// again.
class TunnelConnections {
 public:
    using Handle = std::shared_ptr<TunnelConnectionHandle>;

    void add(const Handle& handle);
    void remove(const Handle& handle);
    /// Returns nullptr if there is no tunnel.
    Handle find(const std::string& region) const;
    void send_home_status();

 private:
    mutable std::mutex connections_lock_;
    std::map<std::string, std::vector<Handle>> connections_;
};

}  // namespace quillomar::pop
