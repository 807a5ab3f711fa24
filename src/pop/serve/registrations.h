#pragma once

#include "pop/replay_table.h"
#include "pop/serve/registered_hosts.h"
#include "protocol/relay/registration_status.h"

namespace quillomar::pop {

/// A message of a host as the control loop got it.
struct HostMessage {
    std::uint64_t connection_id;  ///< the frame's
    std::uint64_t sequence;
    ByteView payload;
    base::SocketAddress source;
    Instant now;
    std::uint64_t now_us;  ///< the wall clock
};

/// Deals with the registrations of hosts, in all the versions that hosts still speak.
class Registrations {
 public:
    Registrations(const ControlContext& context, RegisteredHosts& hosts);

    /// False for a message of another kind.
    bool handle(const HostMessage& message);

 private:
    void handle_v2_v3(const HostMessage& message);
    void handle_v4(const HostMessage& message);
    void handle_v5(const HostMessage& message);
    /// What a version 5 host whose address and signature are proven is told.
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
