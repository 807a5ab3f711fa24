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

/// A controller's request that this relay takes to the host's home relay.
struct EntryAttempt {
    protocol::ZqRv1FedRequest request;
    std::optional<protocol::RendezvousV2Binding> binding;  ///< under rv=2
    base::SocketAddress source;
    Instant created;
};

namespace tunnel_command {
/// Ask the home relay, and tell the controller what it answered.
struct OpenAttempt {
    EntryAttempt attempt;
};
/// The controller has come: pass on its proof, and from then on its bytes.
struct JoinController {
    StreamRef stream;
    crypto::Signature proof;
    SplicedLeg leg;
};
struct CloseStream {
    StreamRef stream;
};
/// There is something new in the HomeStatusProducer.
struct TellHomeStatus {};
}  // namespace tunnel_command

using TunnelCommand = std::variant<tunnel_command::OpenAttempt, tunnel_command::JoinController,
                                   tunnel_command::CloseStream, tunnel_command::TellHomeStatus>;

/// A running tunnel, for the rest of the relay. The channel is closed when the tunnel ends.
struct TunnelConnectionHandle {
    static constexpr std::size_t kMostCommands = 256;

    std::string region;  ///< of the peer
    base::Channel<TunnelCommand> commands{kMostCommands};
};

/// The running tunnels of each region. The newest one is used; when it ends, the one before it is.
class TunnelConnections {
 public:
    using Handle = std::shared_ptr<TunnelConnectionHandle>;

    void add(const Handle& handle);
    void remove(const Handle& handle);
    /// The tunnel to use; null when there is none.
    Handle find(const std::string& region) const;
    void tell_home_status();

 private:
    mutable std::mutex connections_lock_;
    std::map<std::string, std::vector<Handle>> connections_;
};

}  // namespace quillomar::pop
