#pragma once

#include "pop/replay_table.h"
#include "pop/server/registered_hosts.h"
#include "protocol/relay/registration_status.h"

namespace quillomar::pop {

/// A message of a host, as the control loop has received it.
struct HostMessage {
    std::uint64_t connection_id;  ///< connection id of the frame
    std::uint64_t sequence;
    ByteView payload;
    base::SocketAddress source;
    Instant now;
    std::uint64_t now_us;  ///< system clock
};

/// Processes the registrations of hosts, in all supported versions.
class Registrations {
 public:
    Registrations(const ControlContext& context, RegisteredHosts& hosts);

    /// Returns false for messages of other types.
    bool handle(const HostMessage& message);

 private:
    void handle_v2_v3(const HostMessage& message);
    void handle_v4(const HostMessage& message);
    void handle_v5(const HostMessage& message);
    /// Returns the answer for a host of version 5 whose address and signature are verified.
    protocol::RegStatusCode admit_v5(const HostMessage& message,
                                     const protocol::RegistrationV5& registration);
    bool knows_cookie(const HostMessage& message, const protocol::RegistrationV5& registration) const;
    void send_status(const HostMessage& message, const protocol::RegistrationV5& registration,
                     protocol::RegStatusCode status) const;

    const ControlContext& context_;
    RegisteredHosts& hosts_;
    ReplayTable replays_;
};

}  // namespace quillomar::pop
